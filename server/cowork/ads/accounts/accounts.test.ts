/*
 * Tests how text and table rows from Google Ads pages become accounts and conversion actions, and
 * what the audit concludes from them. The audit tests send raw rows through the real parser first,
 * so they cover the reading of figures and labels along with the rules. The findings then go on to
 * the function that sums them up in one sentence.
 */
import { describe, expect, it } from "vitest";
import { parseAccountList, sortForPicker } from "./accounts.js";
import { auditConversions, describeAudit } from "./audit.js";
import { parseConversionRows } from "./conversions.js";
import { parseIdentityList } from "./identities.js";

it("numbers Google accounts by their position in the list", () => {
  const lines = [
    "Choose an account",
    "Ana@shop.example",
    "bo@x.co.uk",
    "ANA@shop.example",
    "Use another account",
  ];
  // The second spelling of Ana's address takes no number of its own, and neither do the lines
  // without an address. Since `authUser` is a position, a wrongly counted line would shift every
  // account after it.
  expect(parseIdentityList(lines)).toEqual([
    { email: "ana@shop.example", authUser: 0 },
    { email: "bo@x.co.uk", authUser: 1 },
  ]);
});

it("finds the accounts in the text of the page, and lists those that run campaigns first", () => {
  const lines = [
    ...["Select a Google Ads account", "ana@shop.example", "Acme Ltd", "Manager", "123-456-7890"],
    ...["Old Shop", "(Cancelled)", "234-567-8901", "345-678-9012", "Zeta", "456-789-0123", "Privacy"],
  ];
  const kind = { manager: false, cancelled: false };
  // The name and the labels belong to the next number below them. Nothing stands between
  // 234-567-8901 and 345-678-9012, so the latter gets the placeholder as its name. Managers come
  // after the ordinary accounts, and cancelled ones last.
  expect(sortForPicker(parseAccountList(lines))).toEqual([
    { id: "345-678-9012", name: "(unnamed account)", ...kind },
    { id: "456-789-0123", name: "Zeta", ...kind },
    { id: "123-456-7890", name: "Acme Ltd", ...kind, manager: true },
    { id: "234-567-8901", name: "Old Shop", ...kind, cancelled: true },
  ]);
});

describe("the audit of conversion actions", () => {
  // `conversions` is unknown because a figure may arrive as a number or as text in the format of
  // the page.
  type Row = [name: string, kind: string, category: string, conversions: unknown];
  const actionsOf = (rows: Row[]) =>
    parseConversionRows(
      rows.map(([name, primaryOrSecondary, category, conversions]) => {
        return { name, primaryOrSecondary, category, conversions };
      }),
    );
  const audit = (...rows: Row[]) => auditConversions(actionsOf(rows));

  it.each([
    ["1,234.5", 1234.5],
    ["1.234,50", 1234.5],
    ["1.234.567", 1_234_567],
    ["12,5", 12.5],
    ["1,234", 1234],
    [0.5, 0.5],
    ["–", 0],
  ])("reads the figure %s, whatever the language of the page", (figure, conversions) => {
    // A single comma is ambiguous: with three digits after it, it separates thousands, so "1,234"
    // is 1234, but "12,5" is 12.5. If both signs occur, the last one marks the decimals. A lone
    // dash means 0. The German "Primär" has to count as primary, too.
    expect(actionsOf([["Kauf", "Primär", "Purchase", figure]])).toMatchObject([
      { primary: true, conversions },
    ]);
  });

  it("finds outcomes that are counted twice, and lists fractions last", () => {
    // "Purchase" and "purchase " are the same category despite the case and the space. The row
    // without a name is dropped, so its 9 is missing from the sum: 1120.50 + 118 = 1238.50. The
    // fraction in the first figure causes the second finding.
    const findings = audit(
      ["Purchase", "Primary action", "Purchase", "1,120.50"],
      ["Purchase - GA4", "Primary", "purchase ", 118],
      ["", "Primary", "Purchase", "9"],
    );
    expect(findings.map(({ rule, severity }) => [rule, severity])).toEqual([
      ["double-counted-outcome", "high"],
      ["fractional-attribution", "low"],
    ]);
    expect(findings[0]).toMatchObject({
      detail: expect.stringMatching(
        /^2 Primary actions share the "Purchase" category and together report 1238\.50 conv.*alone is 1120\.50\.$/,
      ),
      actions: ["Purchase", "Purchase - GA4"],
    });
    // Only the finding of high severity counts as changing the numbers; the low one just adds to
    // the total.
    expect(describeAudit(findings)).toBe("1 thing changing the numbers today, 2 in total.");
  });

  it.each<[string, Row[], string[]]>([
    ["a step that bidding buys", [["Add to cart", "Primary", "Cart", 5]], ["step-as-conversion"]],
    ["a step as Analytics writes it", [["shop (web) add_to_cart", "Primary", "", 5]], ["step-as-conversion"]],
    [
      "sales in a goal of Google Ads",
      [
        ["Shop order", "Primary", "Purchases", 5],
        ["Checkout done", "Primary", "Purchases", 5],
      ],
      ["double-counted-outcome"],
    ],
    [
      "sales as Analytics writes them",
      [
        ["web_purchase", "Primary", "Other", 5],
        ["ga4-purchase", "Primary", "Other", 5],
      ],
      ["double-counted-outcome"],
    ],
    [
      "two sign-ups in a category of no name",
      [
        ["Sign-up", "Primary", "Other", 5],
        ["Signup form", "Primary", "Other", 5],
      ],
      ["double-counted-outcome"],
    ],
    [
      "two actions that may differ",
      [
        ["Call", "Primary", "Contact", 5],
        ["Chat", "Primary", "Contact", 5],
      ],
      [],
    ],
    [
      "a step that drowns the sales",
      [
        ["Purchase", "Primary", "Purchase", 200],
        ["Page view", "Secondary", "Other", "5,000"],
      ],
      ["step-dominates-reporting"],
    ],
    [
      "one that doesn't",
      [
        ["Purchase", "Primary", "Purchase", 200],
        ["Pageviews", "Secondary", "Other", "4,000"],
      ],
      [],
    ],
    ["a silent sale", [["Purchase", "Primary", "Purchase", "—"]], ["recording-nothing"]],
    ["no target", [["Call", "Secondary", "Contact", 2]], ["no-primary-action"]],
    ["nothing to judge", [], []],
  ])("reports the right problems for %s: %j", (_, rows, rules) => {
    // Compares the whole list, so an additional finding fails the test as well. The two cases with
    // page views enclose the threshold: 5,000 is 25 times the 200 sales and gets reported, 4,000
    // is 20 times and doesn't.
    expect(audit(...rows).map(({ rule }) => rule)).toEqual(rules);
  });

  it("summarizes the findings", () => {
    expect(describeAudit([])).toBe("Nothing wrong that this can see.");
    // The primary action records something and only the secondary one is silent, so there is no
    // finding beyond the low one.
    const silent = audit(["Purchase", "Primary", "Purchase", 4], ["Call", "Secondary", "Contact", 0]);
    expect(silent[0]).toMatchObject({
      severity: "low",
      detail: "1 action recorded nothing in this window. Either they are not firing, or nobody needs them.",
    });
    // Without a finding of high severity, the sentence changes from numbers that are affected
    // today to things worth tidying.
    expect(describeAudit(silent)).toBe("1 thing worth tidying.");
  });
});
