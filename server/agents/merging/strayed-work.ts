import { join } from "node:path";
import { resolveGitEntry } from "../../store/trust/git-scan/git-folders.js";
import { readRegularFile } from "../../store/trust/regular-file.js";
import { shortNameOf } from "../git/refs.js";
import { gitRead } from "../git/run-git.js";

/**
 * Returns the newest commit in a worktree that none of the given refs contains, together with its branch. Null if there
 * is none. An agent may switch to another branch while its card is being merged.
 */
export async function findStrayedWork(
  worktree: string,
  branch: string,
  refs: readonly string[],
): Promise<string | null> {
  // Read this file first. It usually says that the card's branch is still checked out, and then git needn't run.
  const git = await resolveGitEntry(worktree);
  const head = git && (await readRegularFile(join(git.gitDir, "HEAD"))).toString("utf8").trim();
  if (!head || head === `ref: refs/heads/${branch}`) return null;
  const args = ["rev-list", "--max-count=1", "--oneline", "HEAD", "--not", ...refs];
  const commit = (await gitRead(worktree, args)).stdout.trim();
  if (!commit) return null;
  return head.startsWith("ref: ") ? `${shortNameOf(head.slice("ref: ".length))} (${commit})` : commit;
}
