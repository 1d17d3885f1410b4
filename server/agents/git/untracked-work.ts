import { basename } from "node:path/posix";
import { isSyncedBrainPath } from "../memory/synced-paths.js";
import { isInToolFolder } from "./porcelain.js";
import { gitRead, gitRun } from "./run-git.js";

const MAX_LISTING_BYTES = 16 * 1024 * 1024;

/** New files that belong to somebody's work, as far as anybody can tell: neither ignored nor written by tools. */
export async function listUntrackedWork(worktree: string, syncExtra: readonly string[]): Promise<string[]> {
  const args = ["ls-files", "--others", "--exclude-standard", "-z"];
  const { code, stdout } = await gitRead(worktree, args, { maxBytes: MAX_LISTING_BYTES });
  if (code !== 0) return [];
  return stdout
    .split("\0")
    .filter(
      (path) =>
        path !== "" && !isConflictName(path) && !isInToolFolder(path) && !isSyncedBrainPath(path, syncExtra),
    );
}

/** Adds new files to what the next capture commits. */
export async function includeUntrackedWork(worktree: string, paths: readonly string[]): Promise<void> {
  if (paths.length === 0) return;
  const args = ["--literal-pathspecs", "add", "--pathspec-from-file=-", "--pathspec-file-nul"];
  const { code, stderr } = await gitRun(worktree, args, { input: paths.join("\0") });
  if (code !== 0) throw new Error(stderr.trim() || `git add exited ${code}`);
}

/** The brain sync lays a version aside under such a name when it can't merge it. */
export function isConflictName(path: string): boolean {
  return basename(path).includes(".conflict.");
}
