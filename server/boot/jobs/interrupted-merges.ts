/*
 * Goes through the registered projects one by one and cleans each repository, or each of several
 * repositories inside a project's folder.
 */
import { join } from "node:path";
import { repoShape } from "../../agents/git/repo-shape.js";
import { removeLeftMerges } from "../../agents/merging/merge-commits.js";
import { logFailure } from "../../lib/log.js";
import type { StoreContext } from "../../store/context.js";

/** Removes what interrupted merges of an earlier server left in the projects' repositories. */
export async function removeInterruptedMerges({ registry }: Pick<StoreContext, "registry">): Promise<void> {
  for (const { repoPath } of await registry.list()) {
    if (!repoPath) continue;
    const shape = await repoShape(repoPath);
    const repos = shape.kind === "multi" ? shape.repos.map((name) => join(repoPath, name)) : [repoPath];
    for (const repo of repos) {
      // Catches the failure per repository, so that one that can't be cleaned is logged and the
      // others still get their turn.
      await removeLeftMerges(repo).catch((error: unknown) => {
        logFailure("worktree", `an unfinished merge stays in ${repo}`, error);
      });
    }
  }
}
