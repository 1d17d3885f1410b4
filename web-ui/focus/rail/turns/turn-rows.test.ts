/*
 * Pins the exact titles, sentences and durations that the turn list, the restore question and the
 * review toast get from turn-rows.ts. One factory builds a finished turn, and each case overrides
 * only the fields it depends on. Where a text depends on the current time, the case passes a fixed
 * one, so the results don't change with the clock.
 */
import { expect, it } from "vitest";
import type { FocusTurn } from "../../../../common/focus/snapshots.js";
import {
  durationText,
  restoreQuestion,
  reviewModelChoices,
  reviewResultText,
  snapshotLabel,
  turnRows,
} from "./turn-rows.js";

/**
 * The dates are built from local parts, so the expected 09:05 holds in any time zone.
 */
const turn = (n: number, more: Partial<FocusTurn> = {}): FocusTurn => ({
  n,
  kind: "turn",
  startedAt: new Date(2026, 2, 4, 9, 5).toISOString(),
  endedAt: new Date(2026, 2, 4, 9, 6).toISOString(),
  prompt: "Do it",
  start: true,
  end: true,
  files: [],
  ...more,
});

it("lists turns and restores, newest first", () => {
  const turns = [
    turn(1),
    turn(2, { kind: "restore", restoredTo: { turn: 1, at: "start" }, prompt: null }),
    turn(3, { endedAt: null, end: false, files: null }),
  ];
  const rows = turnRows(turns, new Date(2026, 2, 4, 12));
  expect(rows.map(({ title, when, took, after }) => [title, when, took, after?.at])).toEqual([
    ["Turn 3", "09:05", null, undefined],
    ["Restored to before turn 1", "09:05", "1m 0s", "end"],
    ["Turn 1", "09:05", "1m 0s", "end"],
  ]);
  // From another day, the same turn gets its date in front of the time.
  expect(turnRows(turns, new Date(2026, 2, 5))[0]?.when).toBe("Mar 04 09:05");
});

// Rounding comes before the split into units: 59,600 ms becomes 60 seconds and so "1m 0s", never
// "60s". A negative duration is raised to zero.
it.each([
  [59_600, "1m 0s"],
  [3_600_000, "1h 0m"],
  [-5, "0s"],
])("formats %d ms as %s", (ms, text) => expect(durationText(ms)).toBe(text));

it("says what a restore does to the first five files", () => {
  const files = Array.from({ length: 7 }, (_, at) => ({ path: `${at}`, status: "A" as const }));
  const { title, confirmLabel, message } = restoreQuestion(files, "before turn 4");
  expect([title, confirmLabel]).toEqual(["Restore 7 files to before turn 4?", "Restore"]);
  // Five of the seven files are named, 0 to 4, which leaves 7 - 5 = 2 for the rest.
  expect(message).toMatch(/^0 is deleted, .*4 is deleted, and 2 more\. Ignored/);
  const restore = turn(3, { kind: "restore", restoredTo: { turn: 1, at: "start" } });
  // Turn 3 is a restore here, so the label becomes "before the restore of 09:05". That beginning
  // is what makes restoreQuestion ask about an undo.
  const label = snapshotLabel({ turn: 3, at: "start" }, [restore], new Date(2026, 2, 4, 12));
  const old = { path: "settings.env", status: "A", stays: true } as const;
  const undo = restoreQuestion([{ path: "a", status: "M" }, old], label);
  expect([undo.title, undo.confirmLabel]).toEqual(["Undo the restore of 09:05?", "Undo the restore"]);
  expect(undo.message).toMatch(
    /^a is rewritten\. settings\.env was there before, though not recorded, and stays\./,
  );
});

it.each([
  [0, 0, 0, "Opus found nothing to fix in turn 2."],
  [1, 0, 1, "Opus found 1 issue in turn 2, but none could be placed on its lines."],
  [
    2,
    1,
    1,
    "Opus found 2 issues in turn 2: 1 comment is in the Review tray (Changes tab), and 1 could not be placed on its lines.",
  ],
  [2, 2, 0, "Opus found 2 issues in turn 2: 2 comments are in the Review tray (Changes tab)."],
])("reports %d issues, of which %d became comments", (found, added, skipped, text) => {
  expect(reviewResultText("Opus", 2, { found, added, skipped })).toBe(text);
});

it.each([
  ["https://models.example/v1", "Claude Opus", "Claude Opus at models.example"],
  ["http://localhost:11434/v1", "qwen", "qwen at localhost:11434"],
  ["", "qwen", undefined],
])("says where the user's own model runs: %s", (baseUrl, model, label) => {
  // Index 3 follows the three fixed models. An empty address yields no host, so there is no fourth
  // entry and the label is undefined.
  expect(reviewModelChoices({ localLlm: { baseUrl, model } })[3]?.label).toBe(label);
});
