import { mkdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { designOutputDir } from "../../../common/designs/slugs.js";
import { resolvesInside } from "../../agents/git/inside.js";
import { copyDirRecursive } from "../../agents/worktrees/copy-files.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { wait } from "../../lib/wait.js";
import { getDesignRepoDir } from "../../store/paths.js";
import { isDesignRepoHere, withDesignRepo } from "./design-repo.js";

const UPDATE_LIMIT_MS = 30_000;

/**
 * Copies a published design from the shared repository back into a worktree. If the clone can't be updated in time,
 * copies its current state, because an agent is waiting. Returns false if the design isn't in the repository, or can't
 * be copied.
 */
export async function restoreDesignFromRepo(
  worktree: string,
  repoPath: string,
  outputSlug?: string | null,
  updateLimitMs = UPDATE_LIMIT_MS,
): Promise<boolean> {
  try {
    const repo = getDesignRepoDir();
    const source = join(repo, repoPath, "output");
    // Without a clone there is nothing else to copy from, so wait as long as cloning takes.
    const limit = (await isDesignRepoHere()) ? [wait(updateLimitMs, { unref: true })] : [];
    await Promise.race([withDesignRepo(async () => undefined), ...limit]).catch((error: unknown) => {
      logWarning("dna-git", `the design is restored from this machine's copy: ${errorMessage(error)}`);
    });
    if (!(await stat(source).catch(() => null))?.isDirectory()) return false;
    const target = join(worktree, designOutputDir(outputSlug));
    // Check both paths, because `repoPath` comes from a card, and both folders may contain symlinks.
    if (!(await resolvesInside(repo, source)) || !(await resolvesInside(worktree, target))) return false;
    await rm(target, { recursive: true, force: true });
    await mkdir(target, { recursive: true });
    await copyDirRecursive(source, target);
    return true;
  } catch {
    return false;
  }
}
