/*
 * Checks the pure functions that prepare a diff for display, without an editor or a page. The
 * three groups stand alone: the tint of a patch line, the part of a changed line to mark, and the
 * splitting of a patch into parts. Each passes plain strings and positions and compares the
 * returned values.
 */
import { describe, expect, it } from "vitest";
import { markedWord } from "./changed-lines.js";
import { diffLineClass } from "./diff-line-class.js";
import { patchRows } from "./patch-rows.js";

describe("diffLineClass", () => {
  it.each([
    ["+", "running"],
    ["+added", "running"],
    ["++", "running"],
    ["-removed", "blocked"],
    ["@@ -1 +1 @@", "running"],
    ["+++ b/a.txt", null],
    ["---", null],
    [" context", null],
    ["", null],
  ])("chooses the right tone for %j", (line, tone) => {
    // Takes the name after the first "bg-", so "bg-running/14" gives "running", and a line without
    // a background gives null.
    expect(/bg-(\w+)/.exec(diffLineClass(line))?.[1] ?? null).toBe(tone);
  });

  it("makes the first line of each file stand out", () => {
    expect(diffLineClass("diff --git a/x b/x")).toContain("font-semibold");
  });
});

describe("markedWord", () => {
  const line = "  return total + 1;";
  it.each([
    ["a word", 9, 14, "total"],
    ["no blanks around it", 8, 15, "total"],
    ["the end of a longer change", 11, 40, "tal + 1;"],
    ["nothing in a line that is new as a whole", 2, 19, undefined],
    ["nothing where only blanks differ", 0, 2, undefined],
    ["nothing of another line", 30, 40, undefined],
  ])("marks %s", (_, from, to, text) => {
    // The line starts at position 100 of the text.
    const word = markedWord(line, 100, { from: 100 + from, to: 100 + to });
    // For 8 to 15 the slice is " total ", and trimming it moves the range to 9 to 14.
    expect(word && line.slice(word.from - 100, word.to - 100)).toBe(text ?? null);
  });
});

describe("patchRows", () => {
  it("keeps all lines in their order", () => {
    // The last index, 249, is divisible by 3, so the patch ends with an empty line that must
    // survive too.
    const lines = Array.from({ length: 250 }, (_, at) => (at % 3 === 0 ? "" : `+${at}`));
    const { parts } = patchRows(lines.join("\n"));
    expect(parts.flat()).toEqual(lines);
    expect(parts.length).toBeGreaterThan(1);
  });

  it.each([
    ["+abc\n+a", 4],
    ["+\ta", 6],
    ["+日本", 5],
    ["+✅ ok", 6],
    ["+grüße", 6],
  ])("reserves enough columns for the longest line of %j", (patch, columns) => {
    // A lower bound is enough: "+日本" needs 1 + 2 × 2 = 5 columns, because these characters are two
    // columns wide.
    expect(patchRows(patch).columns).toBeGreaterThanOrEqual(columns);
  });
});
