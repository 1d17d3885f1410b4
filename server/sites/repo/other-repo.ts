import { isSameRepo } from "../registry/repo-address.js";
import { dnaRepo } from "./repo-name.js";

/** Whether a design is in another repository: that of a site of its own, or of a former organization. */
export function isOfOtherRepo(designRepo: string | null | undefined): boolean {
  const repo = dnaRepo();
  return Boolean(designRepo) && !(repo && isSameRepo(designRepo ?? "", repo));
}
