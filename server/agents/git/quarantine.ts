import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { conflictsDir } from "../memory/clear-synced-files.js";
import { moveAcrossFilesystems } from "./copy-files.js";
import { gitRead } from "./run-git.js";
import { isConflictName } from "./untracked-work.js";

/**
 * Moves the brain sync's conflict copies out of a worktree that is about to go, to where a person finds them.
 * Gives their number. Git knows all untracked files faster than a walk through the worktree would.
 */
export async function quarantineSyncArtifacts(worktree: string, taskId: string): Promise<number> {
  const target = conflictsDir(taskId);
  const patterns = [":(glob)**/*.conflict.*", ":(exclude,glob)**/node_modules/**"];
  let moved = 0;
  try {
    const { stdout } = await gitRead(worktree, ["ls-files", "--others", "-z", "--", ...patterns]);
    const copies = stdout.split("\0").filter(isConflictName);
    if (copies.length > 0) await mkdir(target, { recursive: true, mode: 0o700 });
    for (const path of copies) {
      const isMoved = await moveAcrossFilesystems(
        join(worktree, path),
        join(target, path.replace(/[/\\]/g, "__")),
      ).then(
        () => true,
        () => false,
      );
      if (isMoved) moved += 1;
    }
  } catch {
    // What stays keeps the worktree in place, where it can be found as well.
  }
  return moved;
}
