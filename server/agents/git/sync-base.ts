import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { fetchBranch, syncBaseWithRemote } from "./land.js";
import { DESIGN_BASE_BRANCH, gitRemotes, isBranchName, localBranchName, refExists } from "./refs.js";

/** Fetches a base from origin; whether that succeeded. */
export async function fetchBaseRef(repo: string, baseRef: string): Promise<boolean> {
  const base = localBranchName(baseRef, ["origin"]);
  return base !== DESIGN_BASE_BRANCH && fetchBranch(repo, "origin", base);
}

/**
 * Brings the local base up to its remote before a card starts from it. That it could not is no reason to hold
 * up the card; only a folder that has to be allowed is.
 */
export async function syncLocalBase(
  repo: string,
  baseRef: string,
  { fetched = false } = {},
): Promise<"synced" | "diverged" | "skipped"> {
  if (!baseRef.trim()) return "skipped";
  try {
    const remotes = await gitRemotes(repo);
    const base = localBranchName(baseRef, remotes);
    if (remotes.length === 0 || base === DESIGN_BASE_BRANCH || !isBranchName(base)) return "skipped";
    const skipFetch = fetched && remotes[0] === "origin";
    // Nothing to fetch for; without a fetch the next step finds out as well.
    if (!skipFetch && !(await refExists(repo, `refs/heads/${base}`))) return "skipped";
    const { state } = await syncBaseWithRemote(repo, base, remotes, { skipFetch });
    return state === "synced" || state === "diverged" ? state : "skipped";
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    return "skipped";
  }
}
