import { normalizeRemoteUrl, normalizeRepoIdentity, withoutEnding } from "../../../common/repo-identity.js";
import { ENDPOINTS } from "../../lib/endpoints.js";

const ADDRESS = /^(?:https?:\/\/|git@|ssh:\/\/|file:\/\/)/;

/** The address to clone: "owner/name" is taken for a repository on GitHub. */
export function repoUrl(repo: string): string {
  return ADDRESS.test(repo) ? repo : `https://${ENDPOINTS.githubHost}/${repo.replace(/\.git$/, "")}.git`;
}

/** Whether two names or addresses, in whatever spelling, lead to one repository. */
export function isSameRepo(one: string, other: string): boolean {
  return identityOf(one) === identityOf(other);
}

/** A folder of this machine has no other spelling. */
function identityOf(repo: string): string {
  const url = repoUrl(repo.trim());
  return normalizeRepoIdentity(url) ?? url;
}

export function isOnGitHub(repo: string): boolean {
  return identityOf(repo).startsWith(`${ENDPOINTS.githubHost}/`);
}

/** How the list of sites names a repository: "owner/name" on GitHub, else its address without a login. */
export function listedRepo(repo: string): string {
  const url = repoUrl(repo.trim());
  const name = isOnGitHub(url) && /[/:]([^/:]+\/[^/:]+)$/.exec(withoutEnding(url))?.[1];
  return name || (normalizeRemoteUrl(url) ?? withoutLogins(url));
}

/** An address may carry a password, and git repeats it in what it says. */
export function withoutLogins(text: string): string {
  return text.replace(/(\w:\/\/)[^/\s]+@/g, "$1");
}
