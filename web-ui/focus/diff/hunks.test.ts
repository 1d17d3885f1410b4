/*
 * Checks the hunk texts, the line counts and the offered file actions without an editor or a
 * server. Fixed examples cover single results, and a random test checks that changes taken one at
 * a time end at the other text.
 */
import { expect, it } from "vitest";
import { diffFileActions } from "./file-actions.js";
import { diffLineCounts, hunksOf, hunkText } from "./hunks.js";

it("applies or reverts a single change", () => {
  // The line a becomes A, and e is new. That makes two changes, with two lines added and one
  // removed.
  const hunks = hunksOf("a\nb\nc\nd\n", "A\nb\nc\nd\ne\n");
  const [first, second] = hunks.changes;
  if (!first || !second) throw new Error("Two changes were expected.");
  expect(hunkText(hunks, first, "apply")).toBe("A\nb\nc\nd\n");
  expect(hunkText(hunks, second, "apply")).toBe("a\nb\nc\nd\ne\n");
  expect(hunkText(hunks, first, "revert")).toBe("a\nb\nc\nd\ne\n");
  expect(diffLineCounts(hunks)).toEqual({ added: 2, removed: 1 });
});

it("turns one text into the other change by change, in any order", () => {
  // The fixed seed gives the same texts on each run, so a failing round can be repeated.
  let seed = 5;
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  // Up to eleven lines from three letters repeat often, which makes the matching of lines
  // ambiguous. A length of 0 gives the empty text.
  const text = () => Array.from({ length: random(12) }, () => "abc"[random(3)]).join("\n");
  for (let round = 0; round < 300; round += 1) {
    let [original, modified] = [text(), text()];
    const goal = random(2) === 0 ? "apply" : "revert";
    const end = goal === "apply" ? modified : original;
    for (;;) {
      const hunks = hunksOf(original, modified);
      // Without changes, `|| 1` avoids a remainder by 0. The lookup then finds nothing and the
      // loop ends.
      const change = hunks.changes[random(hunks.changes.length || 1)];
      if (!change) break;
      // One step shifts the line numbers of later changes, so the hunks are computed afresh in
      // each pass.
      if (goal === "apply") original = hunkText(hunks, change, goal);
      else modified = hunkText(hunks, change, goal);
    }
    expect(goal === "apply" ? original : modified).toBe(end);
  }
});

it.each([
  ["unstaged", {}, ["Stage file", "Discard file"]],
  ["unstaged", { indexId: null }, ["Stage file", "Delete file"]],
  ["staged", {}, ["Unstage file"]],
  ["staged", { conflicted: true }, []],
  ["unstaged", { isUnchanged: true }, []],
  ["branch", {}, []],
  ["turn", {}, ["Restore file"]],
  ["turn", { binary: true }, []],
  ["session", { originalExists: false }, ["Delete file"]],
  ["session", { originalExists: false, modifiedExists: false }, []],
  ["session", { originalExists: false, isOlder: true }, []],
  ["unstaged", { indexId: null, isRepository: true }, ["Stage file"]],
] as const)("offers these actions for a file in %s with %j: %j", (compare, change, expected) => {
  // The defaults describe a tracked text file that exists in both versions. Each row overrides
  // just the fields it is about.
  const texts = {
    ...{ conflicted: false, indexId: "1", originalExists: true, modifiedExists: true },
    ...{ binary: false, tooLarge: false, writable: true, isRepository: false, isOlder: false },
    isUnchanged: false,
    ...change,
  };
  expect(diffFileActions(compare, texts).map(({ label }) => label)).toEqual(expected);
});
