/*
 * Checks which label the branch and GitHub badges get for a given repository state, or that there
 * is no badge. In the tables, each row holds a case and its expected label.
 */
import { expect, it } from "vitest";
import { branchBadge, githubBadge, type PullRequest } from "./badge-rules.js";

/**
 * Open and approved with passing checks, so "approved" is the only word after the number.
 */
const pr: PullRequest = {
  ...{ number: 12, title: "Vouchers", url: "https://github.com/acme/shop/pull/12", state: "OPEN" },
  ...{ isDraft: false, checks: "pass", reviewDecision: "APPROVED", mergeable: "MERGEABLE" },
  ...{ headRef: "ann/vouchers", baseRef: "main" },
};

it.each([
  ["of a branch that tracks nothing", null, 0, null, "Publish branch"],
  ["of a branch that only tracks the one it was created from", "origin/main", 2, null, "Publish branch"],
  ["of a branch with a pull request but without its own upstream", "origin/main", 2, pr, "PR #12 · approved"],
  ["of a branch with new commits", "origin/ann/vouchers", 2, pr, "Push 2"],
  ["of a pushed branch", "origin/ann/vouchers", 0, null, "Open PR"],
])("shows the next step %s", (_, upstream, ahead, found, label) => {
  // The branch name has a slash itself, so "origin/ann/vouchers" matches it only if the upstream
  // is cut at its first slash.
  const status = { branch: "ann/vouchers", detached: false, upstream, ahead, behind: 0 };
  const lookup = { kind: "ok" as const, pr: found && { ...found, additions: 1, deletions: 0 } };
  expect(branchBadge(status, "main", lookup, "github-ssh")?.label).toBe(label);
});

it("doesn't offer to publish a branch without a remote", () => {
  const status = { branch: "main", detached: false, upstream: null, ahead: 0, behind: 0 };
  expect(branchBadge(status, "main", { kind: "no-remote" }, "none")).toBeNull();
});

it.each([
  ["github-ssh", "not connected"],
  ["other", undefined],
  ["none", undefined],
] as const)("says that GitHub isn't connected only where it is used: %s", (remote, label) => {
  // Without a user, the remote decides: for "other" and "none" githubBadge returns null, so the
  // label is undefined.
  const state = { installed: true, isSilent: false, user: null, repo: null, httpsHelper: false, remote };
  expect(githubBadge(state)?.label).toBe(label);
});
