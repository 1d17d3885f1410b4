/*
 * Runs small texts through `lintDocumentText` and compares the line and rule of each finding. Most
 * checks use a made-up brand whose short name, full name and founding year differ from the neutral
 * one, since the company and founding rules depend on them. The last test switches to the e-mail
 * surface, which adds the checks of the HTML.
 */
import { expect, it } from "vitest";
import { NEUTRAL_BRAND, type OrgBrand } from "../org-brand.js";
import { lintDocumentText, summarizeFindings } from "./brand-lint.js";

const acme: OrgBrand = {
  ...NEUTRAL_BRAND,
  companyName: "Acme Tools Ltd",
  shortName: "Acme",
  nameNote: "with a full stop after Ltd",
  foundedYear: 2010,
};
const found = (text: string, orgBrand = acme) =>
  lintDocumentText(text, { orgBrand }).map(({ rule, line }) => `${line} ${rule}`);

it.each<[string, string, string[]]>([
  ["em dashes", "Fine\nNot — so\r\n—", ["2 no-em-dash", "3 no-em-dash"]],
  ["the short name alone", "We at Acme make it", ["1 company-name"]],
  ["the full name beside it", "Acme Tools Ltd, or Acme", []],
  ["possessives, words, files and addresses", "Acme's Acmeé acme Acme.pdf x/Acme Acme-x _Acme", []],
  ["the first full year as the founding", "SINCE  2011, since 2010, since 20111", ["1 founded"]],
  ["only the founding year", "since 2010, since 20111", []],
  [
    "runs of labels",
    "A b: c\n**Größe**: 3\n  Cd: e\nFg: h\n\nIj: k\nLm: n\n\n- Op: q\n- Rs: t\n- Uv: w",
    ["1 table-not-prose"],
  ],
  ["a paragraph of five sentences", "x\n\nA. B! C?\nD. E.", ["3 paragraph-length"]],
  ["numbers and abbreviations", "It is 3.5, e.g. so. See No. 4 vs. Dr. A. Done. Yes.", []],
  ["a wall of text", "a\nb\nc\nd\ne\nf", ["1 wall-of-text"]],
  ["a long list", "* a\n* b\n* c\n* d\n* e\n* f", []],
  ["a long block of code", "a\nb\n```\n1\n2\n3\n4\n5\n6. A. B. C. D. E.\n```\nc\nd\ne", []],
  ["nothing", "", []],
])("checks %s", (_, text, expected) => {
  expect(found(text)).toEqual(expected);
});

it("accepts the short name if it is the company's full name", () => {
  expect(found("Acme", { ...acme, companyName: "Acme" })).toEqual([]);
  expect(found("Acme, since 2011", NEUTRAL_BRAND)).toEqual([]);
  expect(lintDocumentText("Acme", { orgBrand: acme })[0]?.detail).toBe(
    "Company name must be written Acme Tools Ltd, with a full stop after Ltd.",
  );
});

it("also checks the colours of an e-mail", () => {
  const lint = (text: string) => lintDocumentText(text, { orgBrand: NEUTRAL_BRAND, surface: "email" });
  // White is allowed as a background, and `border-color` must not be mistaken for the colour of
  // the text.
  const sound = "color-scheme unsubscribe <p style='background:#FFF; border-color: #fff'>";
  expect(lint(sound)).toEqual([]);
  const findings = lint(`—\n${sound}<p style='background-color: #ffe'><p style="color:#FFFFFF">——`);
  expect(summarizeFindings(findings)).toBe("email-no-fill x1, email-no-white-text x1, no-em-dash x2");
});
