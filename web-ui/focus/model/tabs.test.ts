/*
 * Checks the plain rules behind the editor's tabs and the quick-open list, without a page or a
 * server. Each table row holds the input and the expected result, so a new case is usually a new
 * row.
 */
import { describe, expect, it } from "vitest";
import { closeTab, closeTabs, type OpenTabs, openTab, renameTabs } from "./open-tabs.js";
import { rankQuickOpen } from "./quick-open.js";
import { type EditorTab, parseTabKey, tabKeyOf, tabTitle } from "./tab-keys.js";

it.each<[EditorTab, name: string, hint: string]>([
  [{ kind: "file", path: "a/b.ts" }, "b.ts", "a/b.ts"],
  [{ kind: "diff", compare: "staged", path: "a/b.ts" }, "b.ts · staged", "a/b.ts, Staged"],
  [{ kind: "diff", compare: "branch", base: "main", path: "b.ts" }, "b.ts · vs main", "b.ts, Branch (main)"],
  [{ kind: "diff", compare: "turnAt", base: "3", path: "b.ts" }, "b.ts · turn 3", "b.ts, Turn 3"],
  [{ kind: "commit", hash: "0123456789" }, "commit 0123456", "Commit 0123456789"],
  [{ kind: "preview", url: "http://127.0.0.1:5173/app" }, "Preview :5173", "http://127.0.0.1:5173/app"],
])("names the tab %j", (tab, name, hint) => {
  // The key has to carry the whole tab, since parsing it must give back an equal object, including
  // a `base` such as "main" or "3".
  expect(parseTabKey(tabKeyOf(tab))).toEqual(tab);
  expect(tabTitle(tab)).toEqual({ name, hint });
});

describe("open tabs", () => {
  const tabs: OpenTabs = { open: ["a", "src/b", "src/c"], active: "src/b" };
  // The calls in these rows run while the table is built and share `tabs`, so the tested functions
  // must not change their argument. Closing the active tab selects the one after it, or the one
  // before if it was last.
  it.each([
    ["opens behind the others", openTab(tabs, "d"), { open: ["a", "src/b", "src/c", "d"], active: "d" }],
    ["shows what is open", openTab(tabs, "a"), { ...tabs, active: "a" }],
    ["closes the active one", closeTab(tabs, "src/b"), { open: ["a", "src/c"], active: "src/c" }],
    [
      "closes the last",
      closeTab({ ...tabs, active: "src/c" }, "src/c"),
      { open: ["a", "src/b"], active: "src/b" },
    ],
    ["closes others", closeTabs(tabs, ["src/b", "src/c"], "a"), { open: ["a"], active: "a" }],
    ["renames a folder", renameTabs(tabs, "src", "lib"), { open: ["a", "lib/b", "lib/c"], active: "lib/b" }],
  ])("%s", (_, result, expected) => expect(result).toEqual(expected));
});

// The third item lists recent paths. They come first, and "gone" is dropped because it isn't among
// the paths.
it.each([
  ["mp", ["src/m/p.ts", "src/map.ts"], [], ["src/map.ts", "src/m/p.ts"]],
  ["zz", ["a.ts"], [], []],
  ["", ["a", "b", "c"], ["c", "gone"], ["c", "a", "b"]],
  ["a", ["x/a1", "x/a2"], ["x/a2"], ["x/a2", "x/a1"]],
])("ranks files for %j", (query, paths, recent, expected) => {
  expect(rankQuickOpen(query, paths, recent)).toEqual(expected);
});
