/*
 * Checks the sorting, the hourly rate, the chart points, the logarithmic ticks and the plan texts.
 * Four short rows cover the special cases: equal values, unmeasured time, zero time and a missing
 * plan.
 */
import { expect, it } from "vitest";
import { planLabel, planSavingsNote } from "./plans.js";
import {
  hoursTokensPoints,
  logScaleTicks,
  sortUsageRows,
  tokensPerHour,
  type UsageRow,
} from "./usage-rows.js";

const row = (name: string, hours: number | null, tokens: number, plan: string | null = null): UsageRow => ({
  ...{ name, plan, tokens, cacheTokens: 0, durationMs: hours === null ? null : hours * 3_600_000 },
});
/**
 * The rates are none for Cy, 4 for Bo, 8 for Al and none for Di, whose time is zero.
 */
const rows = [row("Cy", null, 9, "max"), row("Bo", 2, 8, "pro"), row("Al", 1, 8, "pro"), row("Di", 0, 1)];

// Cy and Di stay last in both directions of the rate. Al comes before Bo where they tie, although
// the rows list Bo first.
it.each([
  ["rate", "desc", "Al Bo Cy Di"],
  ["rate", "asc", "Bo Al Cy Di"],
  ["tokens", "desc", "Cy Al Bo Di"],
  ["plan", "asc", "Cy Al Bo Di"],
  ["name", "desc", "Di Cy Bo Al"],
] as const)("sorts people by %s, %s", (key, direction, names) => {
  expect(
    sortUsageRows(rows, key, direction)
      .map(({ name }) => name)
      .join(" "),
  ).toBe(names);
});

it("compares hours with tokens only if both are known", () => {
  expect(hoursTokensPoints(rows)).toEqual([
    { name: "Bo", hours: 2, tokens: 8 },
    { name: "Al", hours: 1, tokens: 8 },
  ]);
  expect([tokensPerHour(8, 7_200_000), tokensPerHour(8, 0), tokensPerHour(8, null)]).toEqual([4, null, null]);
});

// A single power of ten still needs a second tick, otherwise the scale would have no length.
it.each([
  [[1000], [1000, 10_000]],
  [
    [0.2, 30],
    [0.1, 1, 10, 100],
  ],
  [[], []],
])("finds the powers of ten around %j", (values, ticks) => {
  expect(logScaleTicks(values)).toEqual(ticks);
});

// "constructor" exists on every object, so it shows that inherited keys don't count as plans.
it("names plans", () => {
  expect([planLabel("ultra"), planLabel("constructor"), planLabel(null)]).toEqual([
    "Ultra",
    "Unknown",
    "Unknown",
  ]);
  expect(planSavingsNote("team")).toContain("one Team seat at the Settings price");
  expect(planSavingsNote("pro")).toContain("one Pro seat ($20/month)");
});
