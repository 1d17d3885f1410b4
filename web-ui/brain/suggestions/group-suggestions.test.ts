/*
 * Checks the order and filtering of grouped suggestions, and how paths and branch names are read
 * from evidence text, including malformed text.
 */
import { expect, it } from "vitest";
import { groupSuggestions, suggestionBranches, suggestionWorktreePath } from "./group-suggestions.js";

it("puts the most severe first, and leaves out dismissed suggestions", () => {
  const of = (
    category: "cost" | "health",
    severity: "high" | "low" | "medium",
    state: "new" | "dismissed" = "new",
  ) => ({
    ...{ category, severity, state },
  });
  // Given out of order, so the expected items 1, 3, 0 prove the sort by severity. The dismissed
  // health entry must drop out with its whole group.
  const all = [of("cost", "low"), of("cost", "high"), of("health", "low", "dismissed"), of("cost", "medium")];
  expect(groupSuggestions(all)).toEqual([{ category: "cost", items: [all[1], all[3], all[0]] }]);
  expect(groupSuggestions(all, true).map(({ category }) => category)).toEqual(["health", "cost"]);
});

// Each row holds the evidence, the expected path and the expected branches.
it.each([
  ['{"branches": " a  b "}', null, ["a", "b"]],
  ['{"worktree": "", "path": "/w"}', "/w", null],
  ['{"worktree": 7, "branches": " "}', null, null],
  ["no JSON", null, null],
])("reads the evidence %s", (evidence, path, branches) => {
  expect([suggestionWorktreePath({ evidence }), suggestionBranches({ evidence })]).toEqual([path, branches]);
});
