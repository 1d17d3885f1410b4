import { COWORK_BASE_REF } from "../../../common/cowork/cowork-project.js";
import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { getCoworkRepoDir, getDesignDnaRepoDir, getWordpressDeploysRepoDir } from "../paths.js";

/** Whether a project's folder is the repository that Cowork keeps for itself, whatever the project is called. */
export function isCoworkRepo(repoPath: string): boolean {
  return repoPath === getCoworkRepoDir();
}

/** Whether a card carries out what Cowork asked for: what it makes is nobody's code, and is merged nowhere. */
export function isCoworkCard(
  { repoPath }: Pick<ProjectMeta, "repoPath">,
  card: Pick<Card, "baseRef"> | null,
): boolean {
  return isCoworkRepo(repoPath) && card?.baseRef === COWORK_BASE_REF;
}

/** Whether cards of a project work on a client's WordPress. Their folder only holds notes about it. */
export function isWordpressDeploysRepo(repoPath: string): boolean {
  return repoPath === getWordpressDeploysRepoDir();
}

/** Whether what a card leaves in its worktree belongs nowhere else. */
export function hasNothingToLand(
  project: Pick<ProjectMeta, "repoPath">,
  card: Pick<Card, "baseRef"> | null,
): boolean {
  return isCoworkCard(project, card) || isWordpressDeploysRepo(project.repoPath);
}

/** Whether a project's folder is one that the program keeps for what Cowork asks for. */
export function isOwnRepo(repoPath: string): boolean {
  return [getCoworkRepoDir(), getDesignDnaRepoDir(), getWordpressDeploysRepoDir()].includes(repoPath);
}
