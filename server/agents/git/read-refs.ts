import { entryExists } from "../../lib/file-there.js";
import { gitFind, gitRead } from "./run-git.js";

export interface RefState {
  commit: string;
  tree: string;
  /** The folder where the branch is checked out; null when there is none. */
  checkout: string | null;
}

/** One look at several references, by their full names. Those that don't exist are missing in the answer. */
export async function readRefs(repo: string, refs: readonly string[]): Promise<Map<string, RefState>> {
  const format = ["%(refname)", "%(objectname)", "%(tree)", "%(worktreepath)"].join("%00");
  const { stdout } = await gitRead(repo, ["for-each-ref", `--format=${format}`, ...refs], { check: true });
  const states = new Map<string, RefState>();
  for (const line of stdout.split("\n")) {
    const [ref = "", commit = "", tree = "", checkout = ""] = line.split("\0");
    if (!refs.includes(ref)) continue;
    // Git also remembers checkouts whose folder was deleted.
    states.set(ref, { commit, tree, checkout: checkout && (await entryExists(checkout)) ? checkout : null });
  }
  return states;
}

/** The newest commit that two have in common; null when there is none, or one of them isn't there. */
export async function forkOf(repo: string, a: string, b: string): Promise<string | null> {
  return (await gitFind(repo, ["merge-base", "--end-of-options", a, b]))?.trim() ?? null;
}
