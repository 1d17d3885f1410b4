import { describe, expect, it } from "vitest";
import { keepSessionBugRows } from "./bug-rows.js";

type Row = Record<string, unknown>;
const row = (id: string, fix = "") => ({ id, fix });
const textOf = (bugs: unknown[]) => `${JSON.stringify({ bugs, version: 1 }, null, 2)}\n`;

function keep(
  head: unknown[],
  worktree: unknown[],
  options: { base?: Row[]; written?: string[]; removed?: string[] },
) {
  const baseRows = new Set((options.base ?? []).map((row) => JSON.stringify(row)));
  const foreign = { baseRows, syncWritten: new Set(options.written), syncRemoved: new Set(options.removed) };
  return keepSessionBugRows(textOf(head), textOf(worktree), foreign);
}

describe("keepSessionBugRows", () => {
  const head = [row("a"), row("b")];
  it.each([
    ["own changes and rows", [row("b", "x"), row("c"), row("a")], {}, [row("a"), row("b", "x"), row("c")]],
    ["no row that the base holds", [...head, row("c")], { base: [row("c")] }, head],
    ["no change that the base holds", [row("a"), row("b", "x")], { base: [row("b", "x")] }, head],
    ["no row that the sync wrote", [...head, row("c")], { written: ["c"] }, head],
    [
      "a change to a row that the sync wrote once",
      [row("a"), row("b", "x")],
      { written: ["b"] },
      [row("a"), row("b", "x")],
    ],
    ["rows that the sync took out", [row("a")], { removed: ["b"] }, head],
    ["everything when a row was deleted by the session", [row("a")], {}, null],
    ["everything when a row has no key", [...head, {}], {}, head],
  ])("keeps %s", (_, worktree, options, expected) => {
    expect(keep(head, worktree, options)).toEqual(expected && textOf(expected));
  });

  it("returns null for rows that can't be told apart, or for an unknown format", () => {
    expect(keep([{}], [{}], {})).toBeNull();
    expect(keep([row("a"), row("a", "x")], [row("a"), row("a", "x")], {})).toBeNull();
    const foreign = {
      baseRows: new Set<string>(),
      syncWritten: new Set<string>(),
      syncRemoved: new Set<string>(),
    };
    expect(keepSessionBugRows('{"bugs":[]}', textOf([]), foreign)).toBeNull();
    expect(keepSessionBugRows(textOf([]), "{", foreign)).toBeNull();
  });

  it("keeps the formatting of the file", () => {
    const foreign = {
      baseRows: new Set<string>(),
      syncWritten: new Set<string>(),
      syncRemoved: new Set<string>(),
    };
    const head = '{\n  "bugs": [\n    {\n      "id": "gr\\u00fc\\ud83d\\ude00"\n    }\n  ]\n}\n';
    const worktree = JSON.stringify({ bugs: [{ id: "grü😀" }, { id: "ä" }] });
    expect(keepSessionBugRows(head, worktree, foreign)).toBe(
      head.replace("    }\n  ]", '    },\n    {\n      "id": "\\u00e4"\n    }\n  ]'),
    );
  });
});
