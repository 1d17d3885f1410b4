/*
 * Checks that a card's id can be read back from the label of its worktree, that the branch takes
 * its name from the last part of a path, and that shortened texts keep their limit.
 */
import { describe, expect, it } from "vitest";
import { truncateText } from "./truncate-text.js";
import { branchForWorktree, taskIdFromLabel, worktreeLabel } from "./worktree-label.js";

describe("a worktree's label", () => {
  // The id "#/" has no permitted character, so nothing is left of it and the label is the card's
  // id alone.
  it.each([
    [null, "a1b2c"],
    [{ provider: "github", id: "42" }, "gh-42-a1b2c"],
    [{ provider: "gitlab", id: "group/x#7" }, "gl-groupx7-a1b2c"],
    [{ provider: "teamwork", id: "9".repeat(50) }, `tw-${"9".repeat(40)}-a1b2c`],
    [{ provider: "github", id: "#/" }, "a1b2c"],
  ] as const)("for the task %j is %s, and identifies the card", (task, label) => {
    expect(worktreeLabel("a1b2c", task)).toBe(label);
    expect(taskIdFromLabel(`/w/${label}`)).toBe("a1b2c");
  });

  it.each([
    ["/home/ann/worktrees/gh-42-a1b2c", "plenara/gh-42-a1b2c"],
    ["C:\\worktrees\\a1b2c", "plenara/a1b2c"],
    ["a1b2c", "plenara/a1b2c"],
  ])("names the branch of %s", (path, branch) => {
    expect(branchForWorktree(path)).toBe(branch);
  });
});

describe("truncateText", () => {
  // The ellipsis counts towards the limit: "abcd" at 3 keeps two letters.
  it.each([
    [" a \n b ", 3, "a b"],
    ["abcd", 3, "ab…"],
  ])("cuts %j to %i", (text, length, expected) => {
    expect(truncateText(text, length)).toBe(expected);
  });
});
