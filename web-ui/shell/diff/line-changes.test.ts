/*
 * Checks how two versions of a text are compared by line, and that the resulting edits rebuild the
 * new version. Small tables and long generated texts cover the comparison. The edits are applied
 * to a real editor state, which shows both the resulting text and where the caret ends up.
 */
import { EditorState, Text } from "@codemirror/state";
import { expect, it } from "vitest";
import { diffLines, editsBetween, lineChanges, prefixSuffixDiff } from "./line-changes.js";

it.each([
  ["the same", "a\nb\n", "a\nb\n", { added: [], removed: [], firstLine: null }],
  ["a line at the end", "a\n", "a\nb\n", { added: [[2, 2]], removed: [], firstLine: 2 }],
  ["only a last line break", "a", "a\n", { added: [], removed: [], firstLine: null }],
  [
    "the last line gone",
    "a\nb\n",
    "a\n",
    { added: [], removed: [{ afterLine: 2, text: "b\n" }], firstLine: 2 },
  ],
  [
    "another last line without a break",
    "a\nb",
    "a\nc",
    { added: [[2, 2]], removed: [{ afterLine: 2, text: "b\n" }], firstLine: 2 },
  ],
])("finds what changed: %s", (_, before, after, summary) => {
  expect(diffLines(before, after)).toEqual(summary);
});

it("finds every change in a long text, and no empty ones", () => {
  const before = Array.from({ length: 2_000 }, (_, at) => `line ${at}`);
  const after = before.map((line, at) => (at % 10 === 0 ? `${line} changed` : line));
  expect(lineChanges(before, after)).toHaveLength(200);
  // Either blank line could be the removed one, but the result must be a single change.
  expect(lineChanges(["", "", "a"], ["", "a"])).toHaveLength(1);
});

// One UTF-16 code unit has 65,536 values, fewer than the 70,000 distinct lines here. The expected
// change therefore runs from the first difference to the last, with an exclusive end, and includes
// the equal lines between them.
it("returns a single change for texts with more different lines than there are characters", () => {
  const before = Array.from({ length: 70_000 }, (_, at) => `${at}`);
  const after = before.with(5, "x").with(60_000, "y");
  expect(lineChanges(before, after)).toEqual([{ fromA: 5, toA: 60_001, fromB: 5, toB: 60_001 }]);
  expect(prefixSuffixDiff(before, before)).toEqual([]);
});

it("turns any text into any other, with carriage returns and without a last line break", () => {
  // Creates the same random texts in each run, so that a failure can be repeated.
  let seed = 7;
  // The seed must not start at 0, or every result would be 0. The products stay below 2^53, so
  // they are exact.
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const words = ["", "a", "b", "ab\r", "long line", "😀"];
  const text = () => Array.from({ length: random(7) }, () => words[random(words.length)]).join("\n");
  for (let round = 0; round < 2_000; round += 1) {
    const [before, after] = [text(), text()];
    // Splits only at "\n", so that "\r" stays part of its line. Passing the string itself would
    // make the editor break lines at "\r" too, and positions could shift.
    const state = EditorState.create({ doc: Text.of(before.split("\n")) });
    const { newDoc } = state.update({ changes: editsBetween(before, after) });
    // Compares pairs so that a failure also prints the old text.
    expect([before, newDoc.toString()]).toEqual([before, after]);
  }
});

it("keeps the caret in its line when all lines are indented", () => {
  const before = Array.from({ length: 300 }, (_, at) => `  line ${at}`).join("\n");
  const caret = before.indexOf("line 150") + 6;
  const state = EditorState.create({ doc: before, selection: { anchor: caret } });
  const { newDoc, newSelection } = state.update({
    changes: editsBetween(before, before.replaceAll("  line", "    line")),
  });
  const line = newDoc.lineAt(newSelection.main.head);
  // The caret was at column 2 + 6 = 8, and two more spaces make it 10. Replacing the whole text
  // would have lost its line.
  expect([line.number, newSelection.main.head - line.from]).toEqual([151, 10]);
});
