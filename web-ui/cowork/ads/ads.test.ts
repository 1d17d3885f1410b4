/*
 * Checks the plain functions behind the ads screens: the keyword import, the question asked before
 * a build and the text form of an audit. Nothing is rendered and no server is called. Expected
 * texts are mostly written out in full, so a change of wording in those functions has to be made
 * here as well.
 */
import { describe, expect, it } from "vitest";
import { readSetupPlan } from "../../../common/ads/setup-plan.js";
import { auditText } from "./audit-text.js";
import { pausedBuildQuestion } from "./build-paused-box.js";
import { importKeywords } from "./keyword-import.js";

describe("importing a keyword file", () => {
  it("keeps only the keywords worth a bid if the export has figures", () => {
    const rows = [
      "Keyword,Volume,CPC,Current position,Commercial,Branded,Informational",
      "adjustable bed,1000,2.00,,yes,no,no",
      "electric bed,500,3.00,8,yes,no,no",
      "acme bed,900,1.00,1,yes,yes,no",
      "how beds work,700,0.50,,no,no,yes",
      "bed base,400,1.00,2,yes,no,no",
      "bed rail,,,,yes,no,no",
      "Bed Rail,,,,yes,no,no",
      "12,,,,,,",
    ];
    // Of eight rows, "Bed Rail" merges with "bed rail" despite its capitals and "12" is unusable,
    // which leaves six. Two of these are worth a bid, with 1000 + 500 searches. Their median is
    // the higher of $2.00 and $3.00, not the mean. "acme bed" ranks first yet counts as a brand,
    // not as top-3.
    const found = importKeywords("export.csv", rows.join("\n"));
    expect(found?.keywords).toEqual(["adjustable bed", "electric bed"]);
    expect(found?.rows).toHaveLength(6);
    expect(found?.report).toBe("6 keywords from export.csv, 1 repeats merged, 1 rows had nothing usable.");
    expect(found?.summary).toBe(
      `2 worth bidding (${(1500).toLocaleString()} searches/mo, median $3.00 a click) · 1 brand · 1 informational · 1 already top-3 organically · 1 without numbers`,
    );
  });

  it.each([
    ["bed\nrail", ["bed", "rail"], "2 keywords from a.txt."],
    ["Search term,Notes\nbed,x", ["bed"], '1 keywords from a.txt (column "Search term").'],
    [
      "Words,Notes\nbed,x",
      ["bed"],
      '1 keywords from a.txt, read from the first column ("Words") — check it is the right one.',
    ],
  ])("keeps every keyword of a plain list: %j", (text, keywords, report) => {
    // Null rows and a blank summary mark a list without figures.
    expect(importKeywords("a.txt", text)).toEqual({ keywords, rows: null, report, summary: "" });
  });

  it("returns null for an export of pages", () => {
    expect(importKeywords("a.csv", "https://shop.example/a\nhttps://shop.example/b")).toBeNull();
  });
});

it("asks before building, and names the plan's budgets", () => {
  const plan = readSetupPlan({
    accountId: "123-456-7890",
    accountName: "Acme",
    campaigns: [{ name: "A", dailyBudget: "$30/day" }, { name: "B" }, { name: "C", dailyBudget: "$20/day" }],
  });
  // Campaign B has no budget, so it counts among the three but adds nothing to the sum of money.
  expect(pausedBuildQuestion(plan)).toMatch(
    /^Create 3 campaign\(s\) in Acme \(123-456-7890\), paused, at \$30\/day \+ \$20\/day\?\n\nThey will not spend/,
  );
  const [, unpriced] = plan.campaigns;
  expect(pausedBuildQuestion({ ...plan, campaigns: unpriced ? [unpriced] : [] })).toContain(
    "paused, at the budgets in the plan?",
  );
});

it("writes an audit as text", () => {
  const text = auditText("Acme", {
    dateRange: "",
    summary: "1 thing worth tidying.",
    findings: [{ severity: "low", rule: "recording-nothing", detail: "Silent.", actions: ["Call"] }],
    actions: [{ name: "Call", primary: false, category: "", conversions: 0, source: "google-ads" }],
  });
  // There is no line for the window because dateRange is blank. The closing note comes seventh and
  // is cut off.
  expect(text.split("\n").slice(0, 6)).toEqual([
    "Conversion audit — Acme",
    "1 thing worth tidying.",
    "[low] Silent.",
    "    Call",
    "What the account reports (1 actions)",
    "Call — Secondary — 0",
  ]);
});
