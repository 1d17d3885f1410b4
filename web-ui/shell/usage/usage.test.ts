/*
 * Checks the texts that the usage formatters make of numbers and days, and the helpers behind the
 * charts: axis ticks, label spacing and the path of the line. Many cases sit at an edge, where
 * rounding lifts a value into the next unit or the input is missing, not finite or all zero.
 */
import { describe, expect, it } from "vitest";
import { labelStep, smoothLine, valueTicks } from "./chart-lines.js";
import { formatCompactNumber, formatDayLabel, formatHours, formatUsd } from "./formats.js";

describe("formats", () => {
  // The unit follows the rounded value: 999,949 still reads 999.9K, but 999,950 would round to
  // 1000.0K and so becomes 1.0M. Dollars stop at M, so 3.2e9 reads $3200.0M.
  it.each([
    [formatCompactNumber, 999, "999"],
    [formatCompactNumber, 1500, "1.5K"],
    [formatCompactNumber, 999_949, "999.9K"],
    [formatCompactNumber, 999_950, "1.0M"],
    [formatCompactNumber, -2_000_000, "-2.0M"],
    [formatCompactNumber, 999_999_999, "1.0B"],
    [formatCompactNumber, 3.2e9, "3.2B"],
    [formatCompactNumber, Number.NaN, "0"],
    [formatUsd, 0, "$0.00"],
    [formatUsd, 0.5, "$0.50"],
    [formatUsd, -12.5, "-$12.50"],
    [formatUsd, -1200, "-$1.2K"],
    [formatUsd, 999_960, "$1.0M"],
    [formatUsd, 3.2e9, "$3200.0M"],
    [formatUsd, Number.POSITIVE_INFINITY, "$0"],
    [formatHours, 5_400_000, "1.5h"],
    [formatHours, 7_200_000, "2h"],
    [formatHours, 0, "0h"],
  ])("%o formats %s as %s", (format, value, text) => expect(format(value)).toBe(text));

  it("handle missing values and texts that aren't a day", () => {
    expect([formatHours(null), formatDayLabel("2026-03"), formatDayLabel("soon")]).toEqual([
      "—",
      "2026-03",
      "soon",
    ]);
    expect(formatDayLabel("2026-03-04")).toMatch(/4/);
  });
});

describe("a chart", () => {
  it.each([
    [
      [0, 3, 87],
      [0, 25, 50, 75, 100],
    ],
    [[0.3], [0, 0.1, 0.2, 0.3]],
    [[4], [0, 1, 2, 3, 4]],
    [[2], [0, 1, 2]],
    [
      [0, 0],
      [0, 1],
    ],
  ])("of %j has round steps", (values, expected) => {
    const ticks = valueTicks(values);
    expect(ticks).toHaveLength(expected.length);
    // Steps such as 0.1 aren't exact in floating point, so the ticks are compared with a
    // tolerance.
    for (const [index, tick] of ticks.entries()) expect(tick).toBeCloseTo(expected[index] ?? Number.NaN);
  });

  it("leaves out labels that would overlap", () => {
    // A width of 700 holds ten labels of 70, so 7 labels need no gaps and 90 show each ninth.
    // Where not even one label fits, the step is the count itself, here 3.
    expect([labelStep(7, 700, 70), labelStep(90, 700, 70), labelStep(3, 10, 70)]).toEqual([1, 9, 3]);
  });

  it("never draws its line below days without work", () => {
    // The y axis points down: 100 is the baseline of the empty days, and 10 is the peak of the day
    // with 90.
    const line = smoothLine([0, 0, 90, 0, 0].map((y, x) => ({ x: x * 10, y: 100 - y })));
    const heights = [...line.matchAll(/,([\d.-]+)/g)].map(([, y]) => Number(y));
    // Without this check, a path that the pattern doesn't match would pass the next two, because
    // the maximum of no numbers is -Infinity and the minimum is Infinity.
    expect(heights.length).toBeGreaterThan(12);
    expect(Math.max(...heights)).toBeLessThanOrEqual(100);
    expect(Math.min(...heights)).toBeGreaterThanOrEqual(10);
  });
});
