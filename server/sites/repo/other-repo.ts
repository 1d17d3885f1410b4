import { isSameRepo } from "../registry/repo-address.js";
import { dnaRepo } from "./repo-name.js";

/** Whether a design isn't in the shared repository, but in its site's own or in that of a former organization. */
export function isOfOtherRepo(designRepo: string | null | undefined): boolean {
  const repo = dnaRepo();
  return Boolean(designRepo) && !(repo && isSameRepo(designRepo ?? "", repo));
}
