/*
 * Checks the wording of ages, shares and months, including missing and malformed values.
 */
import { expect, it } from "vitest";
import { monthLabel, repositoryAge, shareText } from "./git-stats-texts.js";

const NOW = Date.parse("2026-06-01T12:00:00Z");

// The rows sit around the limits: 59 days still count as days, 60 give 1 month, and 762 / 30.44 =
// 25.03 gives 25 months, so 2 years 1 month.
it.each([
  [0.9, "Less than a day"],
  [1, "1 day"],
  [59, "59 days"],
  [60, "1 month"],
  [75, "2 months"],
  [731, "2 years"],
  [762, "2 years 1 month"],
  [800, "2 years 2 months"],
])("describes an age of %d days as %s", (days, text) => {
  expect(repositoryAge(new Date(NOW - days * 86_400_000).toISOString(), NOW)).toBe(text);
});

it('shows "None" for missing values, and leaves an invalid month unchanged', () => {
  expect([repositoryAge(null, NOW), shareText(null), shareText(0), shareText(0.456)]).toEqual([
    "None",
    "None",
    "0%",
    "46%",
  ]);
  expect(["2026-03", "2026-13", "soon"].map(monthLabel)).toEqual(["Mar 2026", "2026-13", "soon"]);
});
