/*
 * Tests the verdict on a single session record and the summary of many. Every row of the first
 * table changes a few facts of one sample, and the second table needs nothing but verdicts.
 */
import { expect, it } from "vitest";
import { classifySessionRecord, closableRecords, summarizeSessionAudit } from "./session-verdicts.js";

/**
 * Unchanged, these facts pass every special case and end as "active", which the last row of the
 * table checks.
 */
const facts = {
  taskId: "a1b2c",
  projectSlug: "site",
  state: "paused" as const,
  columnId: "in-progress",
  boardLoaded: true,
  terminalAlive: false,
  workspaceExists: true,
  updatedAt: "",
};

// Some rows set two facts that point to different verdicts, to pin the order of the checks. A
// running terminal wins over a done card, a closed record over a deleted workspace, and a deleted
// workspace over an unreadable board.
it.each([
  ["a living terminal", { terminalAlive: true, columnId: "done" }, "active", "terminal is running"],
  ["a closed record", { state: "completed" as const, workspaceExists: false }, "active", "already closed"],
  [
    "a deleted workspace",
    { workspaceExists: false, boardLoaded: false },
    "orphaned",
    "its workspace no longer exists, so it cannot be resumed",
  ],
  [
    "a board out of reach",
    { boardLoaded: false, columnId: undefined },
    "unknown",
    "its board could not be read, so this cannot be judged",
  ],
  ["a deleted card", { columnId: undefined }, "orphaned", "its card no longer exists"],
  ["a done card", { columnId: "done" }, "finished", "card is in done but the session was never closed"],
  ["a trashed card", { columnId: "trash" }, "finished", "card is in trash but the session was never closed"],
  [
    "a card in the backlog",
    { columnId: "backlog" },
    "parked",
    "card is back in the backlog; someone may return to it",
  ],
  ["a card whose agent works", {}, "active", "card is in in-progress"],
])("judges the record of %s", (_, more, verdict, reason) => {
  expect(classifySessionRecord({ ...facts, ...more })).toMatchObject({ verdict, reason });
});

// The counts follow the first appearance of each verdict, not the alphabet or the size. In the
// last row, only the orphaned record can be closed, so 3 records give 1.
it.each([
  [[], "No session records."],
  [["active"], "1 session record: 1 active — nothing to clean up"],
  [
    ["active", "finished", "active", "finished", "active", "active"],
    "6 session records: 4 active, 2 finished — 2 can be closed without losing anything",
  ],
  [
    ["unknown", "orphaned", "parked"],
    "3 session records: 1 unknown, 1 orphaned, 1 parked — 1 can be closed without losing anything",
  ],
] as const)("sums up %j", (verdicts, summary) => {
  const records = verdicts.map((verdict) => ({ verdict }));
  expect(summarizeSessionAudit(records)).toBe(summary);
  // Unknown and parked records must not be offered for closing. With no records, this holds
  // trivially.
  expect(closableRecords(records).every(({ verdict }) => /finished|orphaned/.test(verdict))).toBe(true);
});
