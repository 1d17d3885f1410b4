import { join } from "node:path";
import { resolveGitEntry } from "../../store/trust/git-scan/git-folders.js";
import { readRegularFile } from "../../store/trust/regular-file.js";
import { shortNameOf } from "../git/refs.js";
import { gitRead } from "../git/run-git.js";

/**
 * The newest commit that a worktree has checked out and none of the references holds, with the branch that it is on. An
 * agent may go on elsewhere while its card's branch is merged; null when it has not.
 */
export async function findStrayedWork(
  worktree: string,
  branch: string,
  refs: readonly string[],
): Promise<string | null> {
  // Mostly it is still on its card's branch, and one file tells.
  const git = await resolveGitEntry(worktree);
  const head = git && (await readRegularFile(join(git.gitDir, "HEAD"))).toString("utf8").trim();
  if (!head || head === `ref: refs/heads/${branch}`) return null;
  const args = ["rev-list", "--max-count=1", "--oneline", "HEAD", "--not", ...refs];
  const commit = (await gitRead(worktree, args)).stdout.trim();
  if (!commit) return null;
  return head.startsWith("ref: ") ? `${shortNameOf(head.slice("ref: ".length))} (${commit})` : commit;
}
