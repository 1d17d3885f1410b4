/*
 * Checks what `parseSession` makes of raw records: defaults for absent fields, null for invalid
 * ones, and the conversion of older time spans and checklists. Each case spreads a small valid
 * record and changes only the fields it is about. Most expectations use `toMatchObject`, so fields
 * that a case doesn't list are not compared.
 */
import { describe, expect, it } from "vitest";
import { parseSession } from "./read-session.js";

/**
 * All times share one day, format and time zone, so comparing them as text, as the migration does,
 * gives their order in time.
 */
const day = (time: string) => `2026-03-10T${time}:00.000Z`;
const bare = { id: "a", createdAt: day("08:00"), updatedAt: day("08:00") };

describe("the record of a session", () => {
  it("has all fields even if its file doesn't, and no unknown ones", () => {
    const session = parseSession({ ...bare, color: "red", invented: true });
    expect(session).toMatchObject({
      ...{ name: "", runtime: "claude", model: "claude-opus-5-5", formatOnSave: true, color: "red" },
      ...{ notes: [], clips: [], lastSpawnedAt: null, activeTimeEntryId: null },
    });
    // Needs its own check, because `toMatchObject` ignores additional properties.
    expect(session).not.toHaveProperty("invented");
  });

  // The fields are spread after `bare`, so an undefined `createdAt` overrides the valid one.
  it.each([
    ["no time of its making", { createdAt: undefined }],
    ["an unknown runtime", { runtime: "cloud" }],
    ["a bookmark on line 0", { bookmarks: [{ id: "b", path: "a", line: 0, createdAt: "" }] }],
  ])("is invalid with %s", (_, fields) => {
    expect(parseSession({ ...bare, ...fields })).toBeNull();
  });
});

describe("an older record", () => {
  it("gets time entries that are logged up to the stored time", () => {
    // `end && day(end)` passes null through, which marks a span that is still running.
    const segment = (start: string, end: string | null) => ({ start: day(start), end: end && day(end) });
    const timeSegments = [segment("09:00", "10:00"), segment("10:30", "11:30"), segment("12:00", null)];
    // 11:00 lies within the second span only. The first span is therefore logged whole, the second
    // is cut into 10:30 to 11:00 (logged) and 11:00 to 11:30 (not logged), and the third stays
    // unlogged.
    const session = parseSession({ ...bare, timeSegments, timeLoggedThrough: day("11:00") });
    const loggedAt = day("11:00");
    expect(session?.timeEntries).toMatchObject([
      { id: "mig-0", start: day("09:00"), end: day("10:00"), loggedAt },
      { id: "mig-1", start: day("10:30"), end: loggedAt, loggedAt },
      { id: "mig-1-b", start: loggedAt, end: day("11:30"), loggedAt: null },
      { id: "mig-2", start: day("12:00"), end: null, loggedAt: null, source: "run" },
    ]);
    expect(session?.activeTimeEntryId).toBe("mig-2");
  });

  // In the first case the span starts at 09:00 and is logged through 10:00. It has no end yet, so
  // it isn't split: its start moves to 10:00.
  it.each([
    ["an open spell from before that moment begins there", "10:00", [{ start: day("10:00"), end: null }]],
    ["without such a moment nothing is logged", undefined, [{ start: day("09:00"), loggedAt: null }]],
  ])("%s", (_, through, expected) => {
    const timeSegments = [{ start: day("09:00"), end: null }];
    const session = parseSession({ ...bare, timeSegments, timeLoggedThrough: through && day(through) });
    expect(session?.timeEntries).toMatchObject(expected);
  });

  it("keeps the time entries that it already has", () => {
    const timeEntries = [{ id: "e", start: day("09:00") }];
    const session = parseSession({
      ...bare,
      timeEntries,
      timeSegments: [{ start: day("10:00"), end: null }],
    });
    // The old spans are dropped, not merged. The open one from 10:00 therefore doesn't become the
    // active entry either.
    expect(session).toMatchObject({ timeEntries: [{ id: "e" }], activeTimeEntryId: null });
  });

  // The new note takes its id from the first item (x), but its time from the earliest one (09:00,
  // from y).
  it.each([
    ["no list", "old", []],
    ["an empty list", [], []],
    [
      "a list with two items",
      [
        { id: "x", text: "one", createdAt: day("10:00"), done: true },
        { id: "y", text: "two", createdAt: day("09:00") },
      ],
      [
        {
          ...{ id: "checklist-x", title: "Checklist", kind: "checklist", createdAt: day("09:00") },
          items: [{ text: "one", done: true }, { text: "two" }],
        },
      ],
    ],
  ])("gets a note instead of its checklist: %s", (_, checklist, expected) => {
    const notes = [{ id: "n", title: "Mine", createdAt: day("08:00") }];
    // An array must also match in length here, so the first two cases prove that no empty
    // checklist note is added after the user's own.
    expect(parseSession({ ...bare, notes, checklist })?.notes).toMatchObject([{ id: "n" }, ...expected]);
  });
});
