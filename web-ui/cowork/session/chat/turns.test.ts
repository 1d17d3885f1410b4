/*
 * Checks how a list of turns is merged, grouped into exchanges and split into portions, using
 * short lists built by two small helpers. The merge cases compare ids or the identity of the list.
 * The grouping cases mostly count blocks, because the limit of 30 blocks decides where an exchange
 * or a portion ends.
 */
import { describe, expect, it } from "vitest";
import { groupTranscriptTurns, lastToolLabel, mergeTranscriptTurns, portionsOf, type Turn } from "./turns.js";

/**
 * A text that starts with "#" becomes a tool block, and its label keeps the "#". Any other text
 * becomes a text block.
 */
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

  // In the first case "b" comes again and is dropped by its id, so only "c" is added. The last
  // case shows that a restart empties the list even if the answer has no turns.
  it.each([
    ["are added once", { turns: [turn("b", "assistant"), turn("c", "user")], reset: false }, false, "a b c"],
    ["replace what a shorter file held", { turns: [turn("c", "user")], reset: true }, false, "c"],
    ["replace another conversation", { turns: [], reset: false }, true, ""],
  ])("%s", (_, answer, isRestart, expected) => {
    expect(ids(mergeTranscriptTurns(shown, answer, isRestart))).toBe(expected);
  });

  it("keep the same list if nothing is new, so that nothing renders again", () => {
    // `toBe` compares identity, so an equal copy of the list would fail here.
    expect(mergeTranscriptTurns(shown, { turns: [], reset: false })).toBe(shown);
    expect(mergeTranscriptTurns(shown, { turns: shown.slice(1), reset: false })).toBe(shown);
  });
});

describe("exchanges", () => {
  it("start with what the user said, or without it", () => {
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
    // "Ready" comes before any user turn, so its exchange gets the id "lead". Exchange "a" has
    // three assistant blocks: two from turn "b" and one from "c".
    expect(words).toEqual([
      ["lead", 0, 1],
      ["a", 1, 3],
      ["d", 1, 0],
    ]);
  });

  it("name the tool that the agent is using now, but none from before its last words", () => {
    const work = [turn("a", "user", "Go"), turn("b", "assistant", "I look.", "#Read: a.md")];
    expect(lastToolLabel(work)).toBe("#Read: a.md");
    expect(lastToolLabel([...work, turn("c", "assistant", "Done.")])).toBeNull();
  });

  it("show an answered question where it was asked, and no longer as the current tool", () => {
    const asked = [turn("a", "assistant", "#Which?", "Choose.")];
    const answer = { kind: "tool", label: "Which? → Blue", answers: "#Which?" } as const;
    // Copies the blocks into a new array, because `as const` makes them readonly and a turn needs
    // a list that can change.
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

  it("stay small during hours of work, and only the last one changes", () => {
    const turns = [
      turn("u", "user", "Go"),
      ...Array.from({ length: 100 }, (_, n) => turn(`${n}`, "assistant", "x")),
    ];
    const before = groupTranscriptTurns(turns);
    // The first exchange takes the user's turn and 30 answers. Each full exchange then makes the
    // next answer start another one, which leaves 10 of the 100 for the fourth.
    expect(before.map(({ assistantBlocks }) => assistantBlocks.length)).toEqual([30, 30, 30, 10]);
    expect(new Set(before.map(({ id }) => id)).size).toBe(4);
    const after = groupTranscriptTurns([...turns, turn("new", "assistant", "x")]);
    expect(after.slice(0, 3)).toEqual(before.slice(0, 3));
  });

  it("are divided into portions of about the same size", () => {
    const turns = Array.from({ length: 50 }, (_, n) => [
      turn(`u${n}`, "user", "x"),
      turn(`a${n}`, "assistant", "x"),
    ]);
    const portions = portionsOf(groupTranscriptTurns(turns.flat()));
    // Each exchange has two blocks, so 15 of them use up the room of 30 and the next one opens a
    // new portion.
    expect(portions.map((portion) => portion.length)).toEqual([15, 15, 15, 5]);
    expect(portions.flat()).toHaveLength(50);
    expect(portionsOf([])).toEqual([]);
  });
});
