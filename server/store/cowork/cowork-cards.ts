import { COWORK_BASE_REF } from "../../../common/cowork/cowork-project.js";
import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { getCoworkRepoDir, getDesignDnaRepoDir, getWordpressDeploysRepoDir } from "../paths.js";

/** Checks whether a project's folder is the repository that Plenara keeps for Cowork. */
export function isCoworkRepo(repoPath: string): boolean {
  return repoPath === getCoworkRepoDir();
}

/** Checks whether a card works on a request from Cowork. Its result isn't code and is never merged. */
export function isCoworkCard(
  { repoPath }: Pick<ProjectMeta, "repoPath">,
  card: Pick<Card, "baseRef"> | null,
): boolean {
  return isCoworkRepo(repoPath) && card?.baseRef === COWORK_BASE_REF;
}

/**
 * Checks whether a project's cards work on clients' WordPress sites. The project's folder only holds notes about these
 * sites.
 */
export function isWordpressDeploysRepo(repoPath: string): boolean {
  return repoPath === getWordpressDeploysRepoDir();
}

/** Checks whether a card's work stays in its worktree and is never merged. */
export function hasNothingToMerge(
  project: Pick<ProjectMeta, "repoPath">,
  card: Pick<Card, "baseRef"> | null,
): boolean {
  return isCoworkCard(project, card) || isWordpressDeploysRepo(project.repoPath);
}

/** Checks whether a project's folder is one of the repositories that Plenara keeps for requests from Cowork. */
export function isOwnRepo(repoPath: string): boolean {
  return [getCoworkRepoDir(), getDesignDnaRepoDir(), getWordpressDeploysRepoDir()].includes(repoPath);
}
