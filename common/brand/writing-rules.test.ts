/*
 * Checks the prompt text of `brandWritingRules` by its exact lines, because the wording is the
 * whole result. The cases vary the brand, from a neutral one to one with a name, colours or a
 * guide, and look at how the text adapts.
 */
import { expect, it } from "vitest";
import { describeColor, NEUTRAL_BRAND, type OrgBrand } from "../org-brand.js";
import { brandWritingRules, htmlEmailRules } from "./writing-rules.js";

/**
 * Has a primary colour but no secondary one, so tests add the second where they need it. The short
 * name, not the company name, is what the headings are expected to show.
 */
const acme: OrgBrand = {
  ...NEUTRAL_BRAND,
  companyName: "Acme Tools Ltd ",
  shortName: "Acme",
  primaryColor: "#003",
  primaryColorName: "Ocean",
};

it("starts with the guide's source and the organization's name", () => {
  // Two lines are enough to see the source of the rules and what follows it. With a guide, the
  // second line is the guide itself.
  const first = (...args: Parameters<typeof brandWritingRules>) =>
    brandWritingRules(...args)
      .split("\n")
      .slice(0, 2);
  const noGuide = "BRANDING RULES (brand guide not set for this organization):";
  expect(first("email", { orgBrand: acme })).toEqual([noGuide, "Produce this as a Acme email:"]);
  // Without an identity no name and no double space may appear before the label. The article stays
  // "a" for every label.
  expect(first("internal", { orgBrand: NEUTRAL_BRAND })).toEqual([
    noGuide,
    "Produce this as a internal note:",
  ]);
  const orgBrand = { ...acme, guideYaml: "font: Inter" };
  expect(first("document", { orgBrand })).toEqual([
    "BRANDING RULES (from the Acme brand guide):",
    "font: Inter",
  ]);
});

it("names colours only where the organization has them", () => {
  const one = brandWritingRules("document", { orgBrand: acme });
  // The line breaks on both sides pin the whole line, so an added subheading colour would fail
  // here.
  expect(one).toContain("\n- Section headings in Acme Ocean #003.\n");
  expect(one).not.toContain("Table headers bold");
  const two = brandWritingRules("document", { orgBrand: { ...acme, secondaryColor: "#999" } });
  expect(two).toContain("\n- Section headings in Acme Ocean #003; subheadings in #999.\n");
  expect(describeColor({ ...acme, secondaryColor: "#999", secondaryColorName: "Ash" }, "secondary")).toBe(
    "Ash #999",
  );
  expect(describeColor({ ...NEUTRAL_BRAND, primaryColor: "#003" }, "primary")).toBe("#003");
  // A hex colour would bring a "#" with it, so its absence proves that no colour slipped in.
  expect(brandWritingRules("document", { orgBrand: NEUTRAL_BRAND })).not.toContain("#");
});

it("keeps the organization's name out of what a client posts", () => {
  const rules = brandWritingRules("social", { orgBrand: acme });
  // Spans two neighbouring rules, which also fixes their order.
  expect(rules).toContain(
    "- The client's voice, not Acme's. Acme is not the author here.\n- No Acme footer,",
  );
  // The `s` flag lets the pattern run across lines, from the footer rule to the HTML rules after
  // it.
  expect(brandWritingRules("email", { orgBrand: acme })).toMatch(/- Acme footer last.*HTML EMAIL RULES/s);
  // Counts one reason for each entry of `EMAIL_RENDER_RULES`. Adding or removing an entry means
  // changing this number.
  expect(htmlEmailRules().match(/^ {4}Why: /gm)).toHaveLength(25);
});
