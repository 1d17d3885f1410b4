/*
 * These tests feed short git patches through `patchFiles` and check the path, notes, counts and
 * line numbers read from them. Most patches are built by `patch`, which ends the text with a line
 * break as git does, and `changed` gives the smallest patch with one replaced line. The cut patch
 * is a bare string, because it has to stop in the middle of a line.
 */
import { describe, expect, it } from "vitest";
import { leftOut, patchFiles } from "./patch-files.js";

const patch = (...lines: string[]) => `${lines.join("\n")}\n`;

/** The patch of a file with one changed line. */
const changed = (path: string, text = "new") =>
  patch(
    ...[`diff --git a/${path} b/${path}`, "index 1..2 100644", `--- a/${path}`, `+++ b/${path}`],
    ...["@@ -1 +1 @@", "-old", `+${text}`],
  );

describe("a file of a patch", () => {
  // Each row holds a title, a patch, then the expected path, notes and [insertions, deletions].
  // The line "--- two" in the deleted file counts as a deletion, because the hunk header announced
  // two old lines and only one was read before it. In the cut patch the header promises nine
  // lines, yet only the two added ones that arrived are counted.
  it.each<[string, string, string, string[], [number, number]]>([
    ["with changes", changed("src/a.ts"), "src/a.ts", [], [1, 1]],
    [
      "that is new and empty, with blanks in its name",
      patch("diff --git a/a b/c d b/a b/c d", "new file mode 100644", "index 0..e"),
      "a b/c d",
      ["new"],
      [0, 0],
    ],
    [
      "that is gone",
      patch(
        ...['diff --git "a/gr\\303\\274n.txt" "b/gr\\303\\274n.txt"', "deleted file mode 100644"],
        ...['--- "a/gr\\303\\274n.txt"', "+++ /dev/null", "@@ -1,2 +0,0 @@", "-one", "--- two"],
      ),
      "grün.txt",
      ["deleted"],
      [0, 2],
    ],
    [
      "that was only renamed",
      patch(
        "diff --git a/a.txt b/b/a.txt",
        "similarity index 100%",
        "rename from a.txt",
        "rename to b/a.txt",
      ),
      "b/a.txt",
      ["renamed from a.txt"],
      [0, 0],
    ],
    [
      "with another mode alone",
      patch('diff --git "a/a\\tb" "b/a\\tb"', "old mode 100644", "new mode 100755"),
      "a\tb",
      ["made executable"],
      [0, 0],
    ],
    [
      "that is binary",
      patch(
        "diff --git a/x.png b/x.png",
        "new file mode 100644",
        "Binary files /dev/null and b/x.png differ",
      ),
      "x.png",
      ["new", "binary"],
      [0, 0],
    ],
    [
      "where the patch was cut",
      "diff --git a/a.txt b/a.txt\n--- a/a.txt\t\n+++ b/a.txt\t\n@@ -1,9 +1,9 @@\n one\n+two\n+thr",
      "a.txt",
      [],
      [2, 0],
    ],
  ])("%s", (_, text, path, notes, [insertions, deletions]) => {
    // `toMatchObject` ignores `text` and `source`, but the array must still hold exactly one file.
    expect(patchFiles(text)).toMatchObject([{ path, notes, insertions, deletions }]);
  });
});

it("contains the old and the new lines, and how many lines were left out before them", () => {
  // The second hunk announces three new lines, so "+++ b/a.ts" inside it is an added line with the
  // text "++ b/a.ts" and not a file header.
  const [file] = patchFiles(
    patch(
      ...["diff --git a/a.ts b/a.ts", "--- a/a.ts", "+++ b/a.ts", "@@ -3,4 +3,3 @@ function", " three"],
      // Git can be configured to leave out the space of an empty line.
      ...["-four", "-five", "+both", "", "@@ -20 +19,3 @@", " twenty", "+++ b/a.ts", "+"],
      "\\ No newline at end of file",
    ),
  );
  expect(file?.text).toEqual({
    before: ["three", "four", "five", "", "twenty"],
    after: ["three", "both", "", "twenty", "++ b/a.ts", ""],
    changes: [
      { fromA: 1, toA: 3, fromB: 1, toB: 2 },
      { fromA: 5, toA: 5, fromB: 4, toB: 6 },
    ],
    stretches: [
      { at: 0, line: 3 },
      { at: 3, line: 19 },
    ],
  });
  expect(file && leftOut(file.text)).toEqual([
    { at: 0, lines: 2 },
    { at: 3, lines: 13 },
  ]);
});

it("reuses the object of a file that hasn't changed", () => {
  const last = patchFiles(changed("a") + changed("b"));
  const next = patchFiles(changed("a") + changed("b", "newer") + changed("c"), last);
  expect(next.map(({ path }) => path)).toEqual(["a", "b", "c"]);
  // `includes` compares objects by identity, so an equal copy of "a" would fail here.
  expect(next.map((file) => last.includes(file))).toEqual([true, false, false]);
});
