/*
 * Tests the calculations on date ranges and campaign evidence, and the readers that turn an
 * agent's loosely shaped answers into typed records. Dates are passed in as text instead of being
 * taken from the clock, so the results don't depend on the day of the run. The helpers `row` and
 * `given` build evidence through `readEvidence`, so the checks see values as they are after
 * reading.
 */
import { describe, expect, it } from "vitest";
import { readBuildResult } from "./build-result.js";
import { blendedRoas, checkAccount, checkAccountEvidence, readEvidence, withoutTotals } from "./evidence.js";
import { isValidRange, lastDays, lastFullMonth, resolveWindows, secondOpinion } from "./ranges.js";
import { readJudgement, readReview } from "./review.js";
import { readSetupPlan } from "./setup-plan.js";
import { readSteps } from "./steps.js";

describe("reporting windows", () => {
  const range = { start: "2024-05-01", end: "2024-05-14" };

  it("compares with the days before, and warns about days that still collect conversions", () => {
    // The range ends 2 days before today, and conversions lag for 3 days, so 3 - 2 = 1 day is
    // incomplete. The comparison covers the 14 days that end the day before the range starts.
    expect(resolveWindows(range, "2024-05-16")).toEqual({
      primary: range,
      comparison: { start: "2024-04-17", end: "2024-04-30" },
      laggingDays: 1,
      lagWarning: expect.stringMatching(/^The last 1 day of this range \(to 2024-05-14\) are still/),
      days: 14,
    });
    // Here 6 days have passed since the end. 3 - 6 is negative and is raised to 0, which means no
    // warning.
    expect(resolveWindows(range, "2024-05-20").lagWarning).toBeNull();
  });

  // Up to 7 days lead to a range of 14 days, and longer ones are doubled, so 14 days become 28. A
  // range of 28 days needs no second one. The longer range ends yesterday, on 2024-05-15, even if
  // the given one ended earlier.
  it.each([
    ["five days", "2024-05-11", "2024-05-15", { start: "2024-05-02", end: "2024-05-15" }],
    ["two weeks", "2024-05-01", "2024-05-14", { start: "2024-04-18", end: "2024-05-15" }],
    ["four weeks", "2024-04-18", "2024-05-15", null],
  ])("adds a longer range to compare with, if needed: %s", (_, start, end, second) => {
    expect(secondOpinion({ start, end }, "2024-05-16")).toEqual(second);
  });

  it("offers ranges that end before today, also on the first of a year", () => {
    expect(lastDays(7, "2026-01-01")).toEqual({ start: "2025-12-25", end: "2025-12-31" });
    expect(lastFullMonth("2026-01-01")).toEqual({ start: "2025-12-01", end: "2025-12-31" });
  });

  // The pattern accepts days up to 31 in every month, and `Date.UTC` moves 2024-02-31 to March 2,
  // which is still before March 5. A month 13 already fails the pattern.
  it.each([
    ["2024-05-02", "2024-05-01", false],
    ["2024-05-01", "2024-05-01", true],
    ["2024-02-31", "2024-03-05", true],
    ["2024-13-01", "2024-13-02", false],
    ["1 May", "2 May", false],
  ])("%s to %s is a range: %s", (start, end, isRange) => {
    expect(isValidRange({ start, end })).toBe(isRange);
  });
});

/**
 * The defaults give a return of 500 / 100 = 5. The parameters are `unknown` so that tests can pass
 * figures of the wrong type.
 */
const row = (name: unknown, cost: unknown = 100, conversionValue: unknown = 500) => ({
  name,
  cost,
  conversionValue,
});
const given = (accountId: unknown, ...campaigns: unknown[]) =>
  readEvidence({ accountId, accountName: "Acme", campaigns });

describe("evidence", () => {
  // The cases follow the order of the checks: each one passes the earlier checks and fails at its
  // own. A changed order could therefore give a different reason for an answer with several
  // faults.
  it.each([
    ["none", readEvidence("Acme"), /returned no account evidence/],
    ["an id without dashes", given("1234567890", row("A")), /^"1234567890" is not a Google Ads customer id/],
    ["another account", given("999-999-9999", row("A")), /read account 999-999-9999 but 123-456-7890 was/],
    ["sums alone", given("123-456-7890", row("Total")), /no campaigns at all/],
    [
      "a cost in words",
      given("123-456-7890", row("A"), row("B", "$1,200")),
      /^1 campaign row\(s\) came back/,
    ],
    ["zeros", given("123-456-7890", row("A", 0, 0), row("Total: all", 0, 0)), /zero cost/],
  ])("of a review is rejected: %s", (_, evidence, reason) => {
    expect(checkAccountEvidence(evidence, "123-456-7890")).toEqual({
      ok: false,
      reason: expect.stringMatching(reason),
    });
  });

  // The id arrives as a number without dashes. It still counts, because only the digits are
  // compared. An id without digits is refused.
  it("of an account that may be empty only needs the account's id", () => {
    expect(checkAccount(given(1234567890), "123-456-7890").ok).toBe(true);
    for (const evidence of [null, given(""), given("999-999-9999", row("A"))]) {
      expect(checkAccount(evidence, "123-456-7890").ok).toBe(false);
    }
  });

  it("leaves out totals, and calculates a return that is missing", () => {
    // `readEvidence` returns null for anything but an object, which the compiler can't rule out
    // here.
    const campaigns =
      given("", row("Search - Brand"), row("Total: all"), row("Totally new", 0, 0))?.campaigns ?? [];
    // "Totally new" stays, because a total must end after the word or go on with a colon. Its
    // return is null, since nothing can be divided by a cost of 0.
    expect(withoutTotals(campaigns).map(({ name, roas }) => [name, roas])).toEqual([
      ["Search - Brand", 5],
      ["Totally new", null],
    ]);
    // The total is left out and the row with zeros adds nothing, so the result is 500 / 100.
    expect(blendedRoas(campaigns)).toBe(5);
  });
});

it("removes the numbers of steps, because they are numbered again", () => {
  // A number is removed only if it is marked as one, so "2024 was better" stays whole. "1. " has
  // no text left and disappears, but "4." without a space is kept.
  expect(readSteps(["2) Pause it", "(3) Raise it", "1. ", "4.", "2024 was better"])).toEqual([
    "Pause it",
    "Raise it",
    "4.",
    "2024 was better",
  ]);
  expect(readSteps("1. One\n2. Two")).toEqual(["One", "Two"]);
});

it("spells campaigns to pause as the table does", () => {
  const campaigns = given("", row("Search - Brand"), row("Generic", 100, 50))?.campaigns ?? [];
  // "generic " matches despite its case and space, and "Gone" matches no campaign. Without
  // "Generic" the return is 500 / 100 = 5; with it, it would be 550 / 200 = 2.75.
  const judgement = readJudgement({ pauseCandidates: ["generic ", "Gone"] }, campaigns);
  expect(judgement.blendedIfPaused).toEqual({ paused: ["Generic"], roas: 5 });
  expect(readJudgement({ pauseCandidates: "Gone" }, campaigns).blendedIfPaused).toBeNull();
});

describe("answers with unexpected values", () => {
  const wrong = [null, 7, "Acme | US", true, [], ["a", 1, null], {}, { name: { deep: [1] } }];
  // Reading an empty object gives the names of the parts, so a new part is tested without a change
  // here. A part that is left out when empty, such as `problem`, isn't covered.
  const keysOf = [readReview({}), readSetupPlan({}), readBuildResult({})].map(Object.keys);
  const readers = [readReview, readSetupPlan, readBuildResult];

  it("returns every part with the right type", () => {
    readers.forEach((read, at) => {
      const empty = read({});
      for (const value of wrong) {
        // Puts the same wrong value into every part at once.
        const answer = Object.fromEntries((keysOf[at] ?? []).map((key) => [key, value]));
        for (const [key, part] of Object.entries(read(answer))) {
          const expected = Reflect.get(empty, key);
          // Compares only texts and lists. Other parts may rightly change their type, for example
          // from null to a number.
          if (typeof expected === "string" || Array.isArray(expected)) {
            expect([key, Array.isArray(part), typeof part]).toEqual([
              key,
              Array.isArray(expected),
              typeof expected,
            ]);
          }
        }
        // The whole answer can be of the wrong type too, not just its parts.
        expect(read(value)).toBeTruthy();
      }
    });
  });

  it("keeps planned campaigns without ad groups, and every trace of a built campaign", () => {
    expect(readSetupPlan({ campaigns: [{ name: "Brand", dailyBudget: 30 }] }).campaigns).toEqual([
      { name: "Brand", type: "", dailyBudget: "30", rationale: "", adGroups: [] },
    ]);
    // A plain text becomes the name, an id alone gives "Campaign 42", and an object with neither
    // is kept as JSON.
    const built = readBuildResult({ built: ["Brand", { campaignId: 42 }, { title: "Odd" }] }).built;
    expect(built.map(({ name }) => name)).toEqual(["Brand", "Campaign 42", '{"title":"Odd"}']);
  });
});
