import { describe, expect, it } from "vitest";
import { groupTranscriptTurns, lastToolLabel, mergeTranscriptTurns, portionsOf, type Turn } from "./turns.js";

const turn = (id: string, role: Turn["role"], ...texts: string[]): Turn => ({
  id,
  role,
  blocks: texts.map((text) =>
    text.startsWith("#") ? { kind: "tool", label: text } : { kind: "text", text },
  ),
});
const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id).join(" ");

describe("new turns", () => {
  const shown = [turn("a", "user", "Hi"), turn("b", "assistant", "Hello")];

  it.each([
    ["are added once", { turns: [turn("b", "assistant"), turn("c", "user")], reset: false }, false, "a b c"],
    ["replace what a shorter file held", { turns: [turn("c", "user")], reset: true }, false, "c"],
    ["replace another conversation", { turns: [], reset: false }, true, ""],
  ])("%s", (_, answer, isRestart, expected) => {
    expect(ids(mergeTranscriptTurns(shown, answer, isRestart))).toBe(expected);
  });

  it("leave the very same list when there are none, so that nothing is drawn anew", () => {
    expect(mergeTranscriptTurns(shown, { turns: [], reset: false })).toBe(shown);
    expect(mergeTranscriptTurns(shown, { turns: shown.slice(1), reset: false })).toBe(shown);
  });
});

describe("exchanges", () => {
  it("begin with what the user said, or without it", () => {
    const turns = [
      turn("x", "assistant", "Ready"),
      turn("a", "user", "Hi"),
      turn("b", "assistant", "Hello", "#Read: a.md"),
      turn("c", "assistant", "Done"),
      turn("d", "user", "Thanks"),
    ];
    const words = groupTranscriptTurns(turns).map(({ id, userBlocks, assistantBlocks }) => [
      id,
      userBlocks.length,
      assistantBlocks.length,
    ]);
    expect(words).toEqual([
      ["lead", 0, 1],
      ["a", 1, 3],
      ["d", 1, 0],
    ]);
  });

  it("tell what the agent does now, and nothing that it did before its last words", () => {
    const work = [turn("a", "user", "Go"), turn("b", "assistant", "I look.", "#Read: a.md")];
    expect(lastToolLabel(work)).toBe("#Read: a.md");
    expect(lastToolLabel([...work, turn("c", "assistant", "Done.")])).toBeNull();
  });

  it("show an answered question where it was asked, and no more as what the agent does", () => {
    const asked = [turn("a", "assistant", "#Which?", "Choose.")];
    const answer = { kind: "tool", label: "Which? → Blue", answers: "#Which?" } as const;
    const turns = [...asked, { id: "b", role: "assistant", blocks: [answer] } as const].map((each) => ({
      ...each,
      blocks: [...each.blocks],
    }));
    expect(groupTranscriptTurns(turns)[0]?.assistantBlocks).toEqual([
      answer,
      { kind: "text", text: "Choose." },
    ]);
    expect(lastToolLabel(turns)).toBeNull();
  });

  it("of hours of work stay small, and only the last of them changes", () => {
    const turns = [
      turn("u", "user", "Go"),
      ...Array.from({ length: 100 }, (_, n) => turn(`${n}`, "assistant", "x")),
    ];
    const before = groupTranscriptTurns(turns);
    expect(before.map(({ assistantBlocks }) => assistantBlocks.length)).toEqual([30, 30, 30, 10]);
    expect(new Set(before.map(({ id }) => id)).size).toBe(4);
    const after = groupTranscriptTurns([...turns, turn("new", "assistant", "x")]);
    expect(after.slice(0, 3)).toEqual(before.slice(0, 3));
  });

  it("are drawn in pieces of about the same size", () => {
    const turns = Array.from({ length: 50 }, (_, n) => [
      turn(`u${n}`, "user", "x"),
      turn(`a${n}`, "assistant", "x"),
    ]);
    const portions = portionsOf(groupTranscriptTurns(turns.flat()));
    expect(portions.map((portion) => portion.length)).toEqual([15, 15, 15, 5]);
    expect(portions.flat()).toHaveLength(50);
    expect(portionsOf([])).toEqual([]);
  });
});
