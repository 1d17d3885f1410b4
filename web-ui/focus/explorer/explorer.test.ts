import table from "material-icon-theme/dist/material-icons.json";
import { expect, it } from "vitest";
import { findLockedPath, isValidEntryName } from "./entry-names.js";
import { resolveFileIcon } from "./icons/resolve-file-icon.js";
import { matchPieces } from "./search/search-rows.js";
import { type Entry, type Listing, treeRowKey, treeRows } from "./tree-rows.js";

it.each([
  ["notes.md", true],
  [".env", true],
  ["notes.md ", false],
  ["..", false],
  ["a/b", false],
  ["a\\b", false],
])("accepts %j as a name: %s", (name, isValid) => {
  expect(isValidEntryName(name)).toBe(isValid);
});

it.each([
  ["src/app.php", "src/app.php"],
  ["src", "src/app.php"],
  ["src/app", null],
  ["src/other.php", null],
])("finds what the agent is working on at %s", (path, locked) => {
  expect(findLockedPath(new Set(["src/app.php"]), path)).toBe(locked);
});

it("lists the contents of open folders that have been read", () => {
  const entry = (path: string, kind: Entry["kind"]): Entry => ({
    ...{ path, kind, name: path, size: null, git: null },
    ...{ ignored: false, dirty: false },
  });
  const listing = (entries: Entry[], truncated = 0): Listing => ({ entries, truncated, repo: true });
  const listings = new Map([
    ["", listing([entry("lib", "dir"), entry("src", "dir"), entry("a.txt", "file")], 200)],
    ["src", listing([entry("src/deep", "dir")])],
    ["lib/shut", listing([entry("lib/shut/b.txt", "file")])],
  ]);
  const { rows, folders } = treeRows(listings, new Set(["src", "src/deep", "lib/shut", "gone"]));
  const shown = ["lib", "src", "src/deep", "src/deep\0unread", "a.txt", "\0more"];
  expect(rows.map(treeRowKey)).toEqual(shown);
  expect(rows.map(({ depth }) => depth)).toEqual([0, 0, 1, 2, 0, 0]);
  expect(folders).toEqual(["", "src", "src/deep"]);
});

it.each<[string, [number, number][], string]>([
  ["    first word", [[0, 9]], "[first] word"],
  [
    "one two one",
    [
      [0, 3],
      [8, 11],
    ],
    "[one] two [one]",
  ],
  ["    const total = sum(items)", [[18, 21]], "…total = [sum](items)"],
  [
    "overlap",
    [
      [0, 4],
      [2, 6],
      [1, 3],
    ],
    "[over][la]p",
  ],
])("marks the matches of %j", (text, ranges, marked) => {
  const pieces = matchPieces(text, ranges);
  expect(pieces.map((piece) => (piece.isMatch ? `[${piece.text}]` : piece.text)).join("")).toBe(marked);
});

it.each([
  ["index.ts", {}, "typescript"],
  ["data.backup.csv", {}, "table"],
  ["types.d.ts", {}, "typescript-def"],
  ["boot.S", {}, "assembly"],
  ["package.json", {}, "nodejs"],
  ["constructor", {}, "file"],
  ["SRC", { kind: "folder" }, "folder-src"],
  ["src", { kind: "folder", open: true }, "folder-src-open"],
  ["__proto__", { kind: "folder" }, "folder"],
  ["page.jinja", { light: true }, "jinja_light"],
] as const)("chooses the icon for %s with %o: %s", (name, choice, icon) => {
  expect(resolveFileIcon(table, name, choice)).toBe(icon);
});
