import { normalizeRemoteUrl, normalizeRepoIdentity, withoutEnding } from "../../../common/repo-identity.js";
import { ENDPOINTS } from "../../lib/endpoints.js";

const ADDRESS = /^(?:https?:\/\/|git@|ssh:\/\/|file:\/\/)/;

/** Returns the address to clone. "owner/name" means a repository on GitHub. */
export function repoUrl(repo: string): string {
  return ADDRESS.test(repo) ? repo : `https://${ENDPOINTS.githubHost}/${repo.replace(/\.git$/, "")}.git`;
}

/** Whether two names or addresses lead to the same repository, however they are written. */
export function isSameRepo(one: string, other: string): boolean {
  return identityOf(one) === identityOf(other);
}

/** Returns a text that is the same for all addresses of a repository. A path on this machine stays as it is. */
function identityOf(repo: string): string {
  const url = repoUrl(repo.trim());
  return normalizeRepoIdentity(url) ?? url;
}

export function isOnGitHub(repo: string): boolean {
  return identityOf(repo).startsWith(`${ENDPOINTS.githubHost}/`);
}

/** Returns a repository's name for the list of sites: "owner/name" on GitHub, otherwise its address without a login. */
export function listedRepo(repo: string): string {
  const url = repoUrl(repo.trim());
  const name = isOnGitHub(url) && /[/:]([^/:]+\/[^/:]+)$/.exec(withoutEnding(url))?.[1];
  return name || (normalizeRemoteUrl(url) ?? withoutLogins(url));
}

/**
 * Removes the logins from all addresses in a text. They may contain a password, and git repeats them in its messages.
 */
export function withoutLogins(text: string): string {
  return text.replace(/(\w:\/\/)[^/\s]+@/g, "$1");
}
