import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { findBase } from "../git/find-base.js";
import { DESIGN_BASE_BRANCH, isBranchName } from "../git/refs.js";
import { fetchBranch, syncBaseWithRemote } from "./land.js";

/** Fetches a base from its remote; whether that succeeded. */
export async function fetchBaseRef(repo: string, baseRef: string): Promise<boolean> {
  const base = await findBase(repo, baseRef);
  if (!base?.remote || base.name === DESIGN_BASE_BRANCH) return false;
  return fetchBranch(repo, base.remote, base.name);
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
  try {
    const base = await findBase(repo, baseRef);
    if (!base?.remote || base.name === DESIGN_BASE_BRANCH || !isBranchName(base.name)) return "skipped";
    // Nothing to fetch for.
    if (!base.refs.includes(`refs/heads/${base.name}`)) return "skipped";
    const { state } = await syncBaseWithRemote(repo, base.name, base.remote, { skipFetch: fetched });
    return state === "synced" || state === "diverged" ? state : "skipped";
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    return "skipped";
  }
}
