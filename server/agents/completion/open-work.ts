import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { findUnlandedWork } from "../git/landed-work.js";
import { parsePorcelainPaths } from "../git/porcelain.js";
import { DESIGN_BASE_BRANCH, gitRemotes } from "../git/refs.js";
import { SHOW_UNTRACKED } from "../git/remove-worktree.js";
import { gitRead } from "../git/run-git.js";
import { checkWorktreeHead, findBaseRef } from "../git/worktree-head.js";
import { worktreeExists } from "../git/worktree-place.js";
import { besides, filesOfSync } from "../memory/clear-synced-files.js";
import { type CardRepository, cardWorkOf } from "./card-work.js";

/**
 * The branch of a card that has made something its base lacks, be it committed or not; null when there is no such work.
 * Whoever closes a card without completing it has to be told.
 */
export async function branchWithOpenWork(
  project: Pick<ProjectMeta, "repoPath" | "repoBaseRefs">,
  card: Pick<Card, "baseRef" | "repos" | "repoBaseRefs">,
  workspace: string | undefined,
): Promise<string | null> {
  const work = await cardWorkOf(project, card, workspace);
  if (!work) return null;
  const { branch, repositories } = work;
  const found = await Promise.all(repositories.map((repository) => hasOpenWork(repository, branch)));
  return found.includes(true) ? branch : null;
}

async function hasOpenWork(repository: CardRepository, branch: string): Promise<boolean> {
  const { repoPath, worktree, baseRef } = repository;
  // Designs are published from their branch and never land.
  const mayLand = baseRef !== DESIGN_BASE_BRANCH;
  if (mayLand && (await findUnlandedWork(repoPath, branch, baseRef))) return true;
  if (!(await worktreeExists(worktree))) return false;
  const args = [...SHOW_UNTRACKED, "status", "--porcelain", ...besides(await filesOfSync(worktree))];
  const status = await gitRead(worktree, args, { check: true });
  return parsePorcelainPaths(status.stdout).length > 0 || (mayLand && isAheadOfBranch(repository, branch));
}

/** The agent may have committed on another branch, or on none. */
async function isAheadOfBranch(
  { repoPath, worktree, baseRef }: CardRepository,
  branch: string,
): Promise<boolean> {
  const base = await findBaseRef(repoPath, baseRef, await gitRemotes(repoPath));
  const head = await checkWorktreeHead(worktree, branch, base?.ref ?? null);
  if (head.state === "behind") return head.commits.total > 0;
  return head.state === "rebasing" || (head.state === "diverged" && head.headOnly.total > 0);
}
