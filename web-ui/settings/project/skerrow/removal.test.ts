/*
 * Checks the texts that describe a Skerrow removal, both the plan before it and the result after
 * it. The cases spread small changes over a neutral base object, so each shows just the fields
 * that matter to it.
 */
import { expect, it } from "vitest";
import { changeLines, planSummary, removalText } from "./removal.js";

const nothing = {
  deleteSkerrow: false,
  hooksToRemove: 0,
  editClaudeMd: false,
  rulesToDelete: [],
  leftAlone: [],
  unmigratedFiles: [],
};

it("lists what a removal would change, and what it leaves to the user", () => {
  // Two hooks share one line, so with one rule file and the directory the plan makes 3 changes.
  // The file in leftAlone is counted apart.
  const plan = {
    ...nothing,
    deleteSkerrow: true,
    hooksToRemove: 2,
    rulesToDelete: ["a.md"],
    leftAlone: ["b"],
  };
  expect(changeLines(plan)).toEqual([
    "Remove 2 Skerrow hooks from .claude/settings.json",
    "Delete a.md",
    "Delete the .skerrow directory",
  ]);
  expect(planSummary(plan)).toBe(
    "Migrate this project's knowledge, then make 3 changes, and leave 1 file for you.",
  );
  expect(planSummary({ ...nothing, leftAlone: ["b"] })).toMatch(/^Skerrow is not installed/);
});

/**
 * A removal that wasn't applied and gives no reason, which leads to the fallback text.
 */
const refusal = {
  applied: false,
  reason: null,
  migratedSnippets: null,
  refusedSnippets: 0,
  backupDir: null,
};
it.each([
  [{ ...refusal, reason: "The brain was away." }, "The brain was away."],
  [refusal, "Nothing was removed."],
  [{ ...refusal, applied: true }, "Removed. 0 snippets migrated."],
  [
    { ...refusal, applied: true, migratedSnippets: 4, refusedSnippets: 1, backupDir: "/b" },
    "Removed. 4 snippets migrated. 1 snippet was refused because an admin removed it from the brain. Backup: /b",
  ],
])("describes the result %j as %s", (result, text) => {
  expect(removalText(result)).toBe(text);
});
