import { isSyncedBrainPath } from "../memory/synced-paths.js";
import { isInToolFolder } from "./porcelain.js";
import { gitRead, gitRun } from "./run-git.js";
import { threadSlices } from "./thread-time.js";

const MAX_LISTING_BYTES = 16 * 1024 * 1024;

/** New files that belong to somebody's work, as far as anybody can tell: neither ignored nor written by tools. */
export async function listUntrackedWork(worktree: string, syncExtra: readonly string[]): Promise<string[]> {
  const args = ["ls-files", "--others", "--exclude-standard", "-z"];
  const { code, stdout } = await gitRead(worktree, args, { maxBytes: MAX_LISTING_BYTES });
  if (code !== 0) return [];
  const slice = threadSlices();
  const work: string[] = [];
  for (const path of stdout.split("\0")) {
    if (slice.isOver()) await slice.next();
    const isOthers = isInToolFolder(path) || isConflictName(path) || isSyncedBrainPath(path, syncExtra);
    if (path && !isOthers) work.push(path);
  }
  return work;
}

/** Adds new files to what the next capture commits. */
export async function includeUntrackedWork(worktree: string, paths: readonly string[]): Promise<void> {
  if (paths.length === 0) return;
  const nested = paths.find((path) => path.endsWith("/"));
  // Git would take the name of its last commit and none of its files.
  if (nested) {
    throw new Error(
      `${nested} is a repository of its own. Remove ${nested}.git to include its files, or complete without it.`,
    );
  }
  const args = ["--literal-pathspecs", "add", "--pathspec-from-file=-", "--pathspec-file-nul"];
  const { code, stderr } = await gitRun(worktree, args, { input: paths.join("\0") });
  if (code !== 0) throw new Error(stderr.trim() || `git add exited ${code}`);
}

/** The brain sync lays a version aside under such a name when it can't merge it. */
export function isConflictName(path: string): boolean {
  return path.includes(".conflict.", path.lastIndexOf("/") + 1);
}
