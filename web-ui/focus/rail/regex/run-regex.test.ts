/*
 * Tests runRegex directly, without the worker that the panel uses.
 */
import { expect, it } from "vitest";
import { runRegex } from "./run-regex.js";

// Positions count UTF-16 units. The emoji takes two, so with the u flag the second empty match is
// at 2, not inside the emoji at 1.
it.each([
  [
    "a*",
    "g",
    "baa",
    [
      [0, 0],
      [1, 3],
      [3, 3],
    ],
  ],
  ["a*", "", "baa", [[0, 0]]],
  [
    "x*",
    "gu",
    "😀b",
    [
      [0, 0],
      [2, 2],
      [3, 3],
    ],
  ],
])("finds /%s/%s in %j", (pattern, flags, text, expected) => {
  const { matches } = runRegex({ pattern, flags, text });
  expect(matches.map(({ start, end }) => [start, end])).toEqual(expected);
});

it("returns groups, replaces matches, and stops after a thousand", () => {
  // Without the g flag only the first "b" is replaced, and the group that took no part reads as an
  // empty text.
  const one = runRegex({ pattern: "(a)|(?<x>b)", flags: "", text: "bb", replacement: "[$<x>]" });
  expect(one).toMatchObject({ matches: [{ groups: ["", "b"], named: { x: "b" } }], replaced: "[b]b" });
  expect(runRegex({ pattern: "a", flags: "g", text: "a".repeat(5_000) })).toMatchObject({
    truncated: true,
    matches: { length: 1_000 },
  });
  expect(runRegex({ pattern: "(", flags: "", text: "" }).error).toMatch(/Unterminated group/);
});
