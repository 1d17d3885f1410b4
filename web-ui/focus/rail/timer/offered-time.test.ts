/*
 * Checks that offeredTime skips a month whose one entry has no duration and picks the next month
 * that has some.
 */
import { expect, it } from "vitest";
import { offeredTime } from "./offered-time.js";

it("offers the earliest month with tracked time, ignoring one in which an agent only started", () => {
  const entry = (id: string, start: Date, end: Date) => ({
    ...{ id, start: start.toISOString(), end: end.toISOString() },
    ...{ overrideMs: null, loggedAt: null, source: "run" as const },
  });
  // Months count from zero here, so this is 31 December 2026, and the entry built from it ends
  // when it starts.
  const start = new Date(2026, 11, 31, 9);
  const timeEntries = [
    entry("started", start, start),
    entry("january", new Date(2027, 0, 4, 9), new Date(2027, 0, 4, 11)),
    entry("february", new Date(2027, 1, 1, 9), new Date(2027, 1, 1, 10)),
  ];
  expect(offeredTime({ timeEntries, activeTimeEntryId: null })).toMatchObject({
    unlogged: { entryIds: ["january"] },
    minutes: 120,
    hasMore: true,
  });
});
