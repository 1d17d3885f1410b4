/*
 * Tests what the terminal panel works out without a browser: its stored height, the order and
 * labels of its tabs, and the terminal it selects by itself. The sessions are built by one helper,
 * so a test names just the fields it depends on. The selection tests pass bare task ids as tabs,
 * because nextSelection reads nothing else of them.
 */
import { describe, expect, it } from "vitest";
import { panelHeight } from "./panel-height.js";
import { nextSelection, sessionTabs } from "./session-tabs.js";

// A missing or unreadable value gives the usual height, while a number out of range moves to the
// nearest limit.
it.each([
  [null, 360],
  ["abc", 360],
  ["5000", 900],
  ["-3", 120],
  ["412", 412],
])("reads the stored panel height %s as %d", (stored, height) => {
  expect(panelHeight.read(stored)).toBe(height);
});

type Session = NonNullable<Parameters<typeof sessionTabs>[0]>[string];

/**
 * `alive` follows from the state, so a paused session counts as ended. With an empty `startedAt`,
 * sorting falls back to `updatedAt`.
 */
const session = (state: Session["state"], startedAt = "", needsInput = false): Session => ({
  ...{ state, startedAt, needsInput, alive: state === "running", updatedAt: "2026-05-01" },
});

it("keeps the tab of an agent whose card a colleague has moved to the trash", () => {
  const sessions = { here: session("paused"), theirs: session("running") };
  // Both cards are in the trash, so only `alive` tells them apart. "paused" alone would have
  // earned a tab.
  const cards = Object.keys(sessions).map((id) => ({ id, columnId: "trash", title: id }));
  expect(sessionTabs(sessions, cards).map(({ taskId }) => taskId)).toEqual(["theirs"]);
});

it("shows a tab for each active session, with those that need input first", () => {
  // "asks" started last but comes first, and "paused" started first but comes last, because the
  // status group outranks the age. Age only decides between "early" and "late".
  const sessions = {
    late: session("running", "2026-03-02"),
    early: session("running", "2026-03-01"),
    asks: session("running", "2026-04-01", true),
    paused: session("paused", "2026-01-01"),
    done: session("completed"),
    idle: session("idle"),
    trash: session("paused"),
    elsewhere: session("running"),
  };
  // Each card's column is its own id, which puts just "trash" in the trash. "elsewhere" has a
  // session but no card, and the empty title of "late" falls back to its id.
  const cards = Object.keys(sessions)
    .filter((id) => id !== "elsewhere")
    .map((id) => ({ id, columnId: id, title: id === "late" ? "" : `The ${id}` }));
  // Every plain object inherits "constructor", so a card with this id must not be taken to have a
  // session.
  expect(
    sessionTabs(sessions, [...cards, { id: "constructor", columnId: "", title: "No session" }]).map(
      ({ title, label, tone }) => `${title}: ${label}, ${tone}`,
    ),
  ).toEqual([
    "The asks: needs input, blocked",
    "The early: running, running",
    "late: running, running",
    "The paused: paused, neutral",
  ]);
});

describe("the panel's automatic selection", () => {
  const tab = (taskId: string) => ({ taskId });
  const sessions = {
    a: session("running"),
    b: session("running"),
    gone: session("completed"),
    trashed: session("paused"),
  };
  it.each([
    ["shows the first session", ["a", "b"], 2, null, true, { terminalId: "a", folds: false }],
    ["shows nothing without one", [], 0, null, true, null],
    ["shows a new session while folded", ["a", "b"], 1, "a", false, { terminalId: "b", folds: false }],
    ["stays with the user's choice while open", ["a", "b"], 1, "a", true, null],
    ["leaves a session that is over", ["a"], 2, "gone", true, { terminalId: "a", folds: false }],
    ["leaves a card in the trash", ["a"], 2, "trashed", true, { terminalId: "a", folds: false }],
    ["folds after the last one", [], 1, "gone", true, { terminalId: "__shell__site", folds: true }],
    ["stays folded after the last one", [], 1, "gone", false, { terminalId: "__shell__site", folds: false }],
    ["stays with the shell", ["a"], 1, "__shell__site", true, null],
    ["waits for a session that isn't known yet", ["a"], 1, "new", true, null],
  ])("%s", (_, tabs, tabsBefore, activeTerminal, isExpanded, expected) => {
    // A paused session normally keeps its selection, so this flag alone makes the panel leave
    // "trashed".
    const isTrashed = activeTerminal === "trashed";
    const panel = { tabs: tabs.map(tab), activeTerminal, isTrashed, isExpanded };
    expect(nextSelection(panel, tabsBefore, sessions, "__shell__site")).toEqual(expected);
  });
});
