/*
 * Checks how week numbers become phase dates: each row overrides parts of one base phase, gives a
 * project start, and lists the start and due date expected back.
 */
import { expect, it } from "vitest";
import type { ScopeMilestone } from "../records/scope.js";
import { applyProjectStart } from "./project-start.js";

const phase = { id: "m", name: "Build", startWeek: 3, endWeek: 6, start: null, due: null, sourceRef: "§1" };
const rest = { items: [], exclusions: [], dateNote: null, projectStart: null, projectEnd: "2026-12-01" };

// Weeks count from 1, and a due date is the last day of its week. From March 2, week 3 starts (3 -
// 1) * 7 = 14 days later, on March 16, and week 6 ends 6 * 7 - 1 = 41 days later, on April 12.
it.each<[string, Partial<ScopeMilestone>, string | null, string | null, string | null]>([
  ["weeks", {}, "2026-03-02", "2026-03-16", "2026-04-12"],
  ["an end alone", { startWeek: null, endWeek: 2 }, "2026-03-02", null, "2026-03-15"],
  ["no project start any more", { start: "2026-01-01" }, null, null, null],
  ["dates set by a person", { start: "2026-01-01", manualDates: true }, "2026-03-02", "2026-01-01", null],
  [
    "dates of the document",
    { startWeek: null, endWeek: null, due: "2026-02-02" },
    "2026-03-02",
    null,
    "2026-02-02",
  ],
  ["a week beyond all calendars", { endWeek: 1e15 }, "2026-03-02", "2026-03-16", null],
])("calculates the dates of a phase with %s", (_, more, projectStart, start, due) => {
  const doc = applyProjectStart({ ...rest, milestones: [{ ...phase, ...more }] }, projectStart);
  // The 1e15 row makes an invalid Date, whose NaN year fails the `<= 9999` check, so `due` is null
  // and `toISOString` never gets to throw.
  expect(doc).toMatchObject({ projectStart, projectEnd: "2026-12-01", milestones: [{ start, due }] });
});
