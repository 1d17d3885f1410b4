import type { DeployedSite } from "../../../common/records/deployed-site.js";
import { normalizeRepoIdentity } from "../../../common/repo-identity.js";
import { ENDPOINTS } from "../../lib/endpoints.js";

/** Where a site's build is kept: in the repository that all designs share, or in one of its own. */
export type SiteSource =
  { kind: "shared"; repoPath: string } | { kind: "own"; repo: string; repoPath: string };

/** Null where the list names no place. Updates, publishing and going live ask here. */
export function siteSource(
  row: Pick<DeployedSite, "repo" | "repoPath">,
  designRepo: string | null,
): SiteSource | null {
  const repoPath = row.repoPath?.trim();
  if (!repoPath) return null;
  const repo = row.repo?.trim();
  const isShared = !repo || (designRepo !== null && isSameRepo(repo, designRepo));
  return isShared ? { kind: "shared", repoPath } : { kind: "own", repo, repoPath };
}

const ADDRESS = /^(?:https?:\/\/|git@|ssh:\/\/|file:\/\/)/;

/** The address to clone: "owner/name" is taken for a repository on GitHub. */
export function repoUrl(repo: string): string {
  return ADDRESS.test(repo) ? repo : `https://${ENDPOINTS.githubHost}/${repo.replace(/\.git$/, "")}.git`;
}

/** Whether two names or addresses, in whatever spelling, lead to one repository. */
export function isSameRepo(one: string, other: string): boolean {
  const [first, second] = [one, other].map((repo) => {
    const url = repoUrl(repo.trim());
    // A folder of this machine has no other spelling.
    return normalizeRepoIdentity(url) ?? url;
  });
  return first === second;
}
