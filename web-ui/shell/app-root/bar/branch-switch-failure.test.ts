/*
 * Checks how the message of a refused switch becomes a notice, and when that notice is outdated.
 * The requested branch is "fix" throughout, so a `blockedBranch` has to be "fix" too.
 */
import { expect, it } from "vitest";
import { branchSwitchFailure, isNoticeOutdated, STASHED } from "./branch-switch-failure.js";

/**
 * Only the path differs between the cases, because it decides whether a card or just a worktree is
 * named as the holder.
 */
const held = (path: string) => `fatal: 'fix' is already used by worktree at '${path}'`;
const inTheWay =
  "error: Your local changes to the following files would be overwritten by checkout:\n\ta.txt";

it.each([
  ["a card's worktree", held("/w/site/abc123"), { heldByTask: "abc123" }],
  ["a labelled worktree", held("/w/site/gh-12-abcde"), { heldByTask: "abcde" }],
  [
    "a worktree that somebody made",
    held("/code/site-hotfix"),
    { message: "Can't switch — branch held by the worktree /code/site-hotfix" },
  ],
  ["local changes", inTheWay, { blockedBranch: "fix" }],
  [
    "new files in the way",
    "The following untracked working tree files would be overwritten by checkout",
    { blockedBranch: "fix" },
  ],
  ["anything else", "No such branch", { message: "No such branch" }],
])("explains a refused switch: %s", (_, message, notice) => {
  // Compares only the listed fields, so the cases for a card can leave out the message.
  expect(branchSwitchFailure(message, "fix")).toMatchObject(notice);
});

it("says where the changes are if the switch fails after stashing them, and offers no second stash", () => {
  for (const reason of [inTheWay, held("/w/site/abc123")]) {
    const message = `${reason}\n${STASHED}`;
    // Compares the whole notice, because a `heldByTask` or `blockedBranch` that is still set has
    // to fail the test.
    expect(branchSwitchFailure(message, "fix")).toEqual({ message });
  }
});

// After the title come the refusal, the later status (branch and number of changed files) and the
// expected answer. With "main" and 0 files, `inTheWay` is outdated because it set `blockedBranch`;
// the lock isn't, because it didn't.
it.each([
  ["while it is true", inTheWay, "main", 2, false],
  ["after a switch in a terminal", inTheWay, "fix", 1, true],
  ["once the changes are committed", inTheWay, "main", 0, true],
  ["for a reason that has nothing to do with changes", "fatal: a lock", "main", 0, false],
  ["after a switch elsewhere, for whatever reason", "fatal: a lock", "fix", 0, true],
  ["that says where changes were put", `${inTheWay}\n${STASHED}`, "fix", 0, false],
])("decides whether a refusal is outdated %s", (_, message, branch, changedFiles, expected) => {
  const refusal = branchSwitchFailure(message, "fix");
  // `refusedOn` is added by hand, because `branchSwitchFailure` doesn't set it.
  expect(isNoticeOutdated({ ...refusal, refusedOn: "main" }, { branch, changedFiles })).toBe(expected);
  // Without `refusedOn`, the notice stays, because the status may have been read before the refusal.
  expect(isNoticeOutdated(refusal, { branch, changedFiles })).toBe(false);
});
