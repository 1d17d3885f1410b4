/*
 * Checks how two versions of a chip are compared: line by line, file by file and tool by tool. The
 * expected values spell out the exact marks and order that a reader of the diff sees. One case
 * uses very long texts with many repeated lines.
 */
import { expect, it } from "vitest";
import { changedStretches, compareTools, diffFileSets, diffLines } from "./change-set.js";

it("shows removed lines before the lines that replace them", () => {
  expect(diffLines("a\nb\nc\nd", "a\nB\nc\nd\ne")).toEqual({
    lines: ["  a", "- b", "+ B", "  c", "  d", "+ e"],
    added: 2,
    removed: 1,
  });
});

it("shows the changed lines of a long text, with three lines around each", () => {
  // Builds 40 lines that hold their own index, except that the listed ones say "new".
  const text = (changed: readonly number[]) =>
    Array.from({ length: 40 }, (_, at) => (changed.includes(at) ? "new" : `${at}`)).join("\n");
  const { lines } = diffLines(text([]), text([1, 20, 22]));
  expect(changedStretches(lines).join("|")).toBe(
    "  0|- 1|+ new|  2|  3|  4|@@|  17|  18|  19|- 20|+ new|  21|- 22|+ new|  23|  24|  25",
  );
});

it("compares versions by path", () => {
  const set = (files: Record<string, string>) =>
    Object.entries(files).map(([path, content]) => ({ path, content }));
  // The paths are given unsorted, while the result is sorted.
  const changes = diffFileSets(
    set({ "b.md": "b", "a.md": "a", same: "s" }),
    set({ "a.md": "A", same: "s", c: "1\n2" }),
  );
  expect(changes.map(({ path, kind, added, removed }) => [path, kind, added, removed])).toEqual([
    ["a.md", "changed", 1, 1],
    ["b.md", "removed", 0, 1],
    ["c", "added", 2, 0],
    ["same", "unchanged", 0, 0],
  ]);
});

it("compares texts of 50,000 lines", () => {
  // Each line occurs 55 or 56 times, so equal lines are no unique anchors. The replaced line
  // counts twice in the result, hence 50,001.
  const before = Array.from({ length: 50_000 }, (_, at) => `line ${at % 900}`);
  const { lines, added, removed } = diffLines(before.join("\n"), before.with(25_000, "new").join("\n"));
  expect([lines.length, added, removed]).toEqual([50_001, 1, 1]);
});

it.each([
  ["a chip that nobody has yet", null, ["Read", "WebFetch"], "Read, WebFetch"],
  [
    "a tool more, and one less",
    { tools: ["Read", "Write"] },
    ["Read", "WebFetch"],
    "Read, WebFetch new, Write removed",
  ],
  [
    "tools in place of the default ones",
    { tools: null },
    ["Read"],
    "Read, Write removed, Edit removed, Glob removed, Grep removed",
  ],
])("compares tools: %s", (_, published, tools, expected) => {
  const described = compareTools(published, { tools }).map(({ name: tool, change }) =>
    `${tool} ${change ?? ""}`.trim(),
  );
  expect(described.join(", ")).toBe(expected);
});
