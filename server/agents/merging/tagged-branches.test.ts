import { dirname, join } from "node:path";
import { expect, it } from "vitest";
import { git } from "../../../test/bench/index.js";
import { prepareCopy } from "../dev-server/prepare-copy.js";
import { repoHistoryStats } from "../git/history-stats.js";
import { branchCommits, branchOrigin, inspectWorktree } from "../git/inspect-worktree.js";
import { checkedOutBranch } from "../git/refs.js";
import { gitRun } from "../git/run-git.js";
import { createWorktree } from "../worktrees/worktrees.js";
import { type CardCheckout, commit, makeCard } from "./card.fixture.js";
import { deleteMergedBranch } from "./delete-merged-branch.js";
import { detectMergedUpstream } from "./landed-upstream.js";
import { repoBranches } from "./multi-repo.js";

const card = "plenara/card";

/** Each branch is one commit ahead of the tag with the same name. */
async function makeTaggedCard(): Promise<CardCheckout> {
  const cardCheckout = await makeCard({
    run: ["tag main", "tag 2.0", `tag ${card}`, "checkout --quiet -b 2.0"],
  });
  await commit(cardCheckout.repo, { "two.txt": "2" });
  await commit(cardCheckout.worktree, { "card.txt": "c" });
  return cardCheckout;
}

const subject = (folder: string) => git(folder, "log", "-1", "--format=%s");

it.each<[string, (cardCheckout: CardCheckout) => Promise<unknown>, unknown]>([
  ["what is checked out", ({ repo }) => checkedOutBranch(repo), "2.0"],
  [
    "the branches to choose from",
    ({ repo }) => repoBranches(dirname(repo), ["repo"]),
    { repo: { current: "2.0", branches: ["2.0", "main", card] } },
  ],
  [
    "what a worktree carries",
    ({ worktree }) => inspectWorktree(worktree),
    expect.objectContaining({ branch: card, base: "main", files: ["card.txt"], undetermined: null }),
  ],
  [
    "where a branch began",
    async ({ repo }) => {
      await git(repo, "branch", "child", "refs/heads/2.0");
      return branchOrigin(repo, "child", "main");
    },
    { forkedFrom: "2.0", source: "reflog", parentMerged: false },
  ],
  [
    "a card's own commits",
    async ({ repo }) => {
      await git(repo, "branch", "child", "refs/heads/2.0");
      return branchCommits(repo, "2.0", "refs/heads/child");
    },
    [],
  ],
  [
    "whether work has landed",
    ({ repo: repoPath }) => detectMergedUpstream({ repoPath, branch: card, baseRef: "main" }),
    { landed: false },
  ],
  [
    "whether a branch may go",
    async ({ repo, worktree }) => {
      await git(repo, "worktree", "remove", worktree);
      return deleteMergedBranch((args) => gitRun(repo, args), card, "refs/heads/main");
    },
    expect.objectContaining({ deleted: false, reason: expect.stringContaining("not fully merged") }),
  ],
  [
    "a branch's history",
    ({ repo }) => repoHistoryStats(repo, "2.0"),
    expect.objectContaining({ stats: expect.objectContaining({ totalCommits: 2, ref: "2.0" }) }),
  ],
  [
    "what a new card begins with",
    async ({ repo }) =>
      subject(await createWorktree(repo, "next", "2.0", { worktreesDir: join(repo, "../t") })),
    "write two.txt",
  ],
  [
    "the branch of a worktree that is made again",
    async ({ repo, worktree }) => {
      await git(repo, "worktree", "remove", worktree);
      const path = await createWorktree(repo, "card", "main", { worktreesDir: join(repo, "../t") });
      return [await checkedOutBranch(path), await subject(path)];
    },
    [card, "write card.txt"],
  ],
  [
    "what a dev server runs",
    async ({ repo: repoPath }) => {
      const copy = { projectId: "shop", repoPath, branch: "2.0" };
      return subject(await prepareCopy(copy, new AbortController().signal));
    },
    "write two.txt",
  ],
])("a tag with a branch's name does not change %s", async (_, ask, expected) => {
  expect(await ask(await makeTaggedCard())).toEqual(expected);
});
