/*
 * Checks that submodule lines are recognized by their position in a listing, and that the digest
 * ignores unrelated files. The sample lines contain misleading text that a plain search would
 * match.
 */
import { describe, expect, it } from "vitest";
import { gitlinkLines, gitlinkPaths, gitlinksDigest } from "./index-listing.js";

const sha = (digit: string) => digit.repeat(40);
/**
 * Ends the last line with a NUL too, as git does with `-z`; the search for a hook's path needs it.
 */
const listing = (...lines: string[]) => lines.map((line) => `${line}\0`).join("");

/**
 * The object name ends in `160000`, so the mode's text occurs in the middle of the line.
 */
const file = `100644 ${"a".repeat(34)}160000 0\tsrc/a.ts`;
const lib = `160000 ${sha("b")} 0\tlib`;
const odd = `160000 ${sha("c")} 0\tod\td/160000 x`;
const hook = `100755 ${sha("d")} 0\t.githooks/pre-commit`;
/**
 * The path itself contains a tab, so the hook's name follows the second tab and not the first.
 */
const decoy = `100644 ${sha("e")} 0\tx\t.githooks/pre-commit`;

describe("the listing of git's index", () => {
  const digest = async (text: string, tracked: readonly string[]) =>
    gitlinksDigest({ listing: text, gitlinks: await gitlinkLines(text) }, tracked);

  it("finds submodules only by their mode, however long the listing is", async () => {
    const paths = async (text: string) => gitlinkPaths(await gitlinkLines(text));
    expect(await paths(listing(file, lib, odd, hook))).toEqual(["lib", "od\td/160000 x"]);
    expect(await paths("")).toEqual([]);
    // Over a million characters, so the search needs several parts. Positions 0, 7, … 19,999 are
    // submodules, which makes 2,858.
    const many = Array.from({ length: 20_000 }, (_, at) => (at % 7 === 0 ? `${lib}${at}` : `${file}${at}`));
    expect(await paths(listing(...many))).toHaveLength(Math.ceil(20_000 / 7));
  });

  it.each([
    ["another file", listing(file, lib, hook, `100644 ${sha("f")} 0\tnew`), true],
    ["a file whose name ends like the hook's", listing(decoy, lib, hook), true],
    ["another submodule commit", listing(file, lib.replace("b", "a"), hook), false],
    ["one submodule less", listing(file, hook), false],
    ["another hook", listing(file, lib, hook.replace("d", "a")), false],
  ])(
    "keeps its digest only while submodules and tracked hooks stay the same: %s",
    async (_, changed, isSame) => {
      const tracked = [".githooks/pre-commit"];
      const before = await digest(listing(file, lib, hook), tracked);
      expect((await digest(changed, tracked)) === before).toBe(isSame);
    },
  );
});
