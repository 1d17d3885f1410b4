import { describe, expect, it } from "vitest";
import { withoutHidden } from "./active-sessions.js";
import { costMultiple, sessionToAskAbout, tokenText } from "./context-size.js";
import { panelHeight, readKeys } from "./panel-choices.js";
import { type ActiveSession, readActiveSessionsSnapshot, snapshotOf } from "./session-snapshot.js";
import { backgroundWorkLabel, sessionRowActions, sessionStatus } from "./session-status.js";

const NOW = Date.parse("2026-01-01T12:00:00Z");

function session(taskId: string, more: Partial<ActiveSession> = {}): ActiveSession {
  return {
    kind: "card",
    projectSlug: "shop",
    projectName: "Shop",
    taskId,
    taskTitle: taskId,
    state: "running",
    needsInput: false,
    columnId: "in-progress",
    updatedAt: "2026-01-01T11:00:00Z",
    startedAt: "2026-01-01T10:00:00Z",
    ...more,
  };
}

describe("readActiveSessionsSnapshot", () => {
  const rows = [session("a"), session("b", { kind: "focus", needsInput: true })];
  const read = (stored: unknown) => readActiveSessionsSnapshot(stored, NOW);

  it.each([
    ["just saved", 0, 2],
    ["five minutes old", 300, 2],
    ["a second older", 301, 0],
    ["from the future", -1, 0],
  ])("decides whether to show a snapshot that is %s", (_, ageSeconds, count) => {
    expect(read(JSON.parse(snapshotOf(rows, NOW - ageSeconds * 1000)))).toHaveLength(count);
  });

  it("ignores everything that isn't a valid session", () => {
    const savedAt = new Date(NOW).toISOString();
    const { state: _, ...incomplete } = session("a");
    const odd = { ...session("c"), kind: "other", needsInput: "yes" };
    expect(read({ savedAt, sessions: [incomplete, null, "text", odd] })).toEqual([session("c")]);
    for (const damaged of [undefined, null, [], { sessions: rows }, { savedAt, sessions: "x" }]) {
      expect(read(damaged)).toEqual([]);
    }
  });
});

describe("the panel", () => {
  it("shows a hidden session again once it is running", () => {
    const rows = [session("a"), session("b", { state: "review" }), session("c", { state: "paused" })];
    const hidden = ["shop:a", "shop:b"];
    expect(withoutHidden(rows, hidden).map(({ taskId }) => taskId)).toEqual(["a", "c"]);
  });

  it.each([
    ["20", 80],
    ["abc", 240],
    [null, 240],
    ["333", 333],
    ["5000", 600],
  ])("reads a stored height of %s as %i", (text, height) => expect(panelHeight.read(text)).toBe(height));

  it("ignores keys that aren't texts", () => {
    expect([readKeys('["a",1,null,"b"]'), readKeys("{"), readKeys(null)]).toEqual([["a", "b"], [], []]);
  });
});

describe("a row", () => {
  it.each([
    [{ needsInput: true, state: "running" }, "Needs input"],
    [{ needsInput: false, state: "running" }, "Running"],
    [{ needsInput: false, state: "review" }, "Review"],
    [{ needsInput: false, state: "failed" }, "Disconnected"],
    [{ needsInput: false, state: "waiting" }, "Waiting"],
    [{ needsInput: false, state: "completed" }, "Paused"],
  ] as const)("with status %o shows %s", (state, label) => expect(sessionStatus(state).label).toBe(label));

  it.each([
    [{}, true, true],
    [{ state: "review", columnId: "custom" }, false, true],
    [{ state: "paused", columnId: "in_progress" }, false, true],
    [{ state: "paused", columnId: "backlog" }, false, false],
    [{ kind: "focus" }, false, false],
  ] as const)("with %o can be paused: %s, completed: %s", (more, canPause, canComplete) => {
    expect(sessionRowActions(session("a", more))).toEqual({ canPause, canComplete });
  });

  it.each([
    [undefined, null],
    [{ count: 0, descriptions: [], shellOnly: true }, null],
    [{ count: 1, descriptions: [], shellOnly: true }, "1 shell running"],
    [{ count: 2, descriptions: [], shellOnly: false }, "2 agents working"],
  ])("with %o left running shows %s", (work, label) => expect(backgroundWorkLabel(work)).toBe(label));
});

describe("the context warning", () => {
  const warned = (tokens: number | null, alive = true) => ({
    alive,
    contextWarning: tokens === null ? null : { tokens },
  });
  const sessions = {
    small: warned(450_000),
    big: warned(900_000),
    same: warned(900_000),
    dead: warned(2_000_000, false),
    calm: warned(null),
  };
  it.each<[string, string[], string | null, string | undefined]>([
    ["the largest of those that live", [], null, "big"],
    ["the next one, after an answer", ["big"], null, "same"],
    ["the one that it asks about already", [], "small", "small"],
    ["nothing when all are decided", ["small", "big", "same"], "small", undefined],
  ])("asks about %s", (_, answered, asked, expected) => {
    expect(sessionToAskAbout(sessions, (id) => answered.includes(id), asked)?.taskId).toBe(expected);
  });

  it.each([
    [430_000, "430K", 9],
    [900_000, "900K", 18],
    [1_250_000, "1.3M", 25],
    [60_000, "60K", 2],
  ])("describes %i tokens as %s and %i times the cost", (tokens, text, times) => {
    expect([tokenText(tokens), costMultiple(tokens)]).toEqual([text, times]);
  });
});
