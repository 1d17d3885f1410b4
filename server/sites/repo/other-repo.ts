import { isSameRepo } from "../registry/repo-address.js";
import { dnaRepo } from "./repo-name.js";

/** Whether a card's design lies in another repository: that of a site of its own, or of a former organization. */
export function isOfOtherRepo(dnaRepoUrl: string | undefined): boolean {
  const repo = dnaRepo();
  return Boolean(dnaRepoUrl) && !(repo && isSameRepo(dnaRepoUrl ?? "", repo));
}
