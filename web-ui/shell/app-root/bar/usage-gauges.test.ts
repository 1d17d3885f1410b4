/*
 * Checks how a usage figure is rated and how its age changes the gauge's tone and title.
 */
import { describe, expect, it } from "vitest";
import { usageGauges, usageTone } from "./usage-gauges.js";

// 70 and 90 themselves still count as "warn". A severity overrides the percentage in both
// directions, as 95 with "normal" shows.
it.each([
  [69.9, null, "running"],
  [70, null, "warn"],
  [90, null, "warn"],
  [90.5, null, "blocked"],
  [95, "normal", "running"],
  [10, "warning", "warn"],
  [10, "critical", "blocked"],
] as const)("usageTone of %s %% and severity %s is %s", (utilization, severity, tone) => {
  expect(usageTone(utilization, severity)).toBe(tone);
});

describe("usageGauges", () => {
  // Passed in as the current time, so the ages don't depend on the real clock.
  const now = Date.parse("2030-03-20T12:00:00Z");
  const row = { key: "s", kind: "session", short: "5h", label: "5-hour", severity: null, active: true };
  const read = (minutesAgo: number, resetsAt: string | null) =>
    usageGauges(
      {
        rows: [{ ...row, utilization: 41.6, resetsAt }],
        fetchedAt: new Date(now - minutesAgo * 60_000).toISOString(),
      },
      now,
    )[0];

  it("rates a figure only while it is fresh", () => {
    // 14 minutes is within the limit of 15, and 41.6 is rounded to 42.
    expect(read(14, null)).toMatchObject({ tone: "running", title: "5-hour: 42% used, window not started" });
    // Matched by pattern, because the times are formatted for the machine's locale and time zone.
    expect(read(16, "2030-03-20T15:00:00Z")).toMatchObject({
      tone: null,
      title: expect.stringMatching(
        /^5-hour: 42% used, resets .+\. Last read .+, the usage endpoint has not answered since$/,
      ),
    });
  });
});
