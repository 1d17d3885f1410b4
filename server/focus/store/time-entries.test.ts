/*
 * Runs one focus session's timer on a simulated clock and checks how much time its entries add up
 * to. Each row's steps move `now` or refresh the running entry, then the session is stopped and
 * its entries must give the expected minutes. Every time is derived from `now`, so nine hours of
 * sleep take no real time.
 */
import { expect, it } from "vitest";
import { focusSessionSchema } from "../../../common/records/focus-session.js";
import { entriesTotalMs } from "../../../common/time/entries.js";
import { openTimeEntry, refreshTimeEntry, stopTimeEntry } from "./time-entries.js";

const MINUTE = 60_000;
const NIGHT = 9 * 60;
const AHEAD = 8 * 60;

/** Numbers move the clock by that many minutes. "work" means six minutes with a refresh every 30 seconds. */
it.each<[string, (number | "work" | "refresh")[], number]>([
  ["nine hours of sleep, then at once the end", ["work", NIGHT], 6],
  ["an hour's lunch", ["work", 60, "work"], 12],
  ["a short pause to check the result elsewhere", ["work", 20, "work"], 32],
  ["nine hours of sleep", ["work", NIGHT, "work"], 12],
  ["a clock that is ahead for a moment", ["work", AHEAD, "refresh", -AHEAD, "work"], 12],
  ["a clock that is set back", ["work", -AHEAD, "work"], 12],
])("only counts working time: %s", (_, steps, minutes) => {
  const started = Date.parse("2026-03-10T09:00:00Z");
  let now = started;
  const iso = () => new Date(now).toISOString();
  const session = focusSessionSchema.parse({ id: "a", createdAt: iso(), updatedAt: iso() });
  openTimeEntry(session, iso());
  for (const step of steps) {
    if (typeof step === "number") now += step * MINUTE;
    if (step === "refresh") refreshTimeEntry(session, iso());
    // Refreshes 13 times but moves the clock 12 times, which makes 6 minutes. The refresh before
    // the first move matters after a long gap: it opens the new entry at once, so that the first
    // half minute counts too.
    for (let half = 0; step === "work" && half <= 12; half++) {
      if (half > 0) now += MINUTE / 2;
      refreshTimeEntry(session, iso());
    }
  }
  stopTimeEntry(session, iso(), false);
  expect(entriesTotalMs(session.timeEntries, null, now) / MINUTE).toBe(minutes);
  // ISO texts in UTC sort like their times, so `<` finds entries that end before they start.
  expect(session.timeEntries.filter(({ start, end }) => end === null || end < start)).toEqual([]);
});
