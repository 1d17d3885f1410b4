/*
 * Runs the same searches through each available engine on a small repository in a sandbox, and
 * expects equal results from all of them. Separate tests cover globs that only ripgrep
 * understands, stopping a slow expression, and the pure functions for globs and nested repetition.
 * The sandbox is opened anew before each test, and tests that search must create `repo` in it
 * first.
 */
import { appendFileSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { makeRepo, openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { expandBraces, globToRegex, splitGlobList } from "./globs.js";
import { ripgrepAvailable } from "./ripgrep.js";
import { hasNestedRepetition } from "./search-regex.js";
import { searchWorkspace } from "./search-workspace.js";
import type { SearchEngine, SearchOptions } from "./types.js";

let sandbox: Sandbox;
let repo: string;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  // Settings that users have for their own searches.
  const settings =
    "[grep]\ncolumn = true\nfullName = true\n[submodule]\nrecurse = true\n[color]\nui = always\n";
  // These settings would change the output that the git engine parses, so the tests fail if its
  // overriding options get lost.
  appendFileSync(join(sandbox.home, ".gitconfig"), settings);
});

const plain = { regex: false, caseSensitive: false, wholeWord: false };
const engines: SearchEngine[] = (await ripgrepAvailable())
  ? ["rg", "git-grep", "walk"]
  : ["git-grep", "walk"];

function fill(files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(repo, path)), { recursive: true });
    writeFileSync(join(repo, path), text);
  }
}

describe.each(engines)("the engine %s", (engine) => {
  const search = async (query: string, more: Partial<SearchOptions> = {}, maxMatches?: number) =>
    searchWorkspace(repo, { ...plain, query, ...more }, { engine, maxMatches });
  // Flattens the result to strings such as "a.txt:1 6,11": path, line, then the start and
  // exclusive end of each range.
  const linesOf = async (query: string, more: Partial<SearchOptions> = {}) =>
    (await search(query, more)).files.flatMap(({ path, matches }) =>
      matches.map(({ line, ranges }) => `${path}:${line} ${ranges.join(" ")}`),
    );

  beforeEach(async () => {
    repo = await makeRepo({ sandbox, files: { ".gitignore": "node_modules\n!keep.log\n", "a.txt": "" } });
    // Each file has a purpose: "a.txt" has a Windows line ending and letters of two bytes,
    // "node_modules" is ignored, "keep.log" is named by a negated ignore rule, and the NUL makes
    // "data.bin" binary.
    fill({
      "a.txt": "héllo wörld\r\na.b\naxb\n",
      "src/b.md": "Wörld World\n",
      "node_modules/c.txt": "world\n",
      "keep.log": "world\n",
      "data.bin": "world\0",
    });
  });

  it("finds literal text, and marks it by character position", async () => {
    // Counted in bytes, the first range would be 7,13, because "é" and "ö" take two bytes each.
    expect(await linesOf("wörld")).toEqual(["a.txt:1 6,11", "src/b.md:1 0,5"]);
    expect(await linesOf("a.b")).toEqual(["a.txt:2 0,3"]);
    expect(await linesOf("World", { caseSensitive: true })).toEqual(["src/b.md:1 6,11"]);
    expect(await linesOf("orld", { wholeWord: true })).toEqual([]);
    // A query that looks like an option must still be searched for as text.
    expect(await linesOf("-e")).toEqual([]);
  });

  // "*.txt" finds nothing, because "node_modules/c.txt" is ignored and "a.txt" only has "wörld".
  // "./" is stripped to an empty glob, which then expands to "**" and so matches everything.
  it.each([
    ["*.txt", []],
    ["**", ["keep.log:1 0,5", "src/b.md:1 6,11"]],
    ["src/{a,b}.*, none", ["src/b.md:1 6,11"]],
    ["src", ["src/b.md:1 6,11"]],
    ["./src/", ["src/b.md:1 6,11"]],
    ["./", ["keep.log:1 0,5", "src/b.md:1 6,11"]],
  ])("searches %s without ignored files", async (include, expected) => {
    expect(await linesOf("world", { include })).toEqual(expected);
  });

  it("skips excluded folders", async () => {
    expect(await linesOf("world", { exclude: "src" })).toEqual(["keep.log:1 0,5"]);
  });

  it("reports if there are more matches than it returns", async () => {
    fill({ "many.txt": "needle\n".repeat(3), "long.txt": `${"x".repeat(550)}thread` });
    // Exactly as many matches as the limit isn't truncated; only a further match that doesn't fit
    // is.
    expect(await search("needle", {}, 3)).toMatchObject({ truncated: false });
    expect(await search("needle", {}, 2)).toMatchObject({ truncated: true });
    // The match starts at character 550, beyond the 500 that are shown, so the line is reported
    // without a range.
    const [found] = (await search("thread")).files;
    expect(found?.matches).toEqual([{ line: 1, text: "x".repeat(500), ranges: [] }]);
  });
});

// Our own conversion of globs would take the brackets literally and drop both files, so the
// includes must not be checked again here.
it.runIf(await ripgrepAvailable())("lets ripgrep match globs that only it understands", async () => {
  repo = await makeRepo({ sandbox, files: { "a.md": "x", "b.md": "x", "c.md": "x" } });
  const { files } = await searchWorkspace(
    repo,
    { ...plain, query: "x", include: "[ab].md" },
    { engine: "rg" },
  );
  expect(files.map(({ path }) => path)).toEqual(["a.md", "b.md"]);
});

it("stops a regular expression that would never finish", async () => {
  // Each "aaa" can be split in 3 ways, so the 20 blocks allow 3^20 combinations, about 3.5
  // billion, before the "c" rules out a match. The group has no repetition inside, so the check
  // for nested repetition lets the pattern through.
  repo = await makeRepo({ sandbox, files: { "a.txt": `${"aaab".repeat(20)}c\n` } });
  const stop = new AbortController();
  const options = { ...plain, regex: true, query: "^(a|aa|b)+$" };
  const search = searchWorkspace(repo, options, { engine: "walk", signal: stop.signal });
  setTimeout(() => stop.abort(), 300);
  let latest = performance.now();
  let longest = 0;
  // Measures the longest gap between two ticks, which grows if this thread is blocked.
  const watch = setInterval(() => {
    longest = Math.max(longest, performance.now() - latest);
    latest = performance.now();
  }, 5);
  expect(await search).toEqual({ files: [], truncated: true, engine: "walk" });
  clearInterval(watch);
  // If the expression ran in this thread, it would block everything.
  expect(longest).toBeLessThan(2_000);
});

// In the last pattern, the parenthesis is inside a character class and opens no group.
it.each([
  ["(a+)+", true],
  ["((ab)*c)*", true],
  ["(\\w+\\s?)+$", true],
  ["(a+)b+", false],
  ["(ab)+", false],
  ["(a|b)?", false],
  ["[(+]+", false],
])("detects nested repetition in %s: %s", (pattern, isNested) => {
  expect(hasNestedRepetition(pattern)).toBe(isNested);
});

it("parses globs", () => {
  // The comma in braces doesn't split, and the empty piece after the last comma is dropped.
  // "./build" has a slash, so it stays tied to the top folder.
  expect(splitGlobList(" *.md, src/{a,b}/**, ./build,")).toEqual(["**/*.md", "src/{a,b}/**", "build"]);
  expect(expandBraces("{a,b{1,2}}/x")).toEqual(["a/x", "b1/x", "b2/x"]);
  const fits = (glob: string, path: string) => globToRegex(glob).test(path);
  expect([fits("**/*.md", "a.md"), fits("**/*.md", "x/y/a.md"), fits("*.md", "x/a.md")]).toEqual([
    true,
    true,
    false,
  ]);
  // A brace that isn't closed is literal, and so is a dot.
  expect([fits("src/{a*,b}/?", "src/ab/c"), fits("a{b", "a{b"), fits("a.c", "abc")]).toEqual([
    true,
    true,
    false,
  ]);
});
