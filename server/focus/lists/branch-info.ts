import { basename, resolve } from "node:path";
import { gitRead } from "../../agents/git/run-git.js";

export interface SessionBranchInfo {
  branch: string | null;
  /**
   * The worktree that the agent works in. Null if the session's folder is in the same worktree, or if the agent's
   * folder isn't known.
   */
  worktree: { path: string; name: string } | null;
}

/** Returns the branch that a session's agent works on. `cwd` is the agent's last known folder. */
export async function sessionBranchInfo(folder: string, cwd: string | null): Promise<SessionBranchInfo> {
  // Only compare the worktrees if the agent has left the session's folder, which is rare. Open windows poll this, so
  // each call of git counts.
  const isElsewhere = cwd !== null && resolve(cwd) !== resolve(folder);
  const [there, own] = isElsewhere ? await Promise.all([topOf(cwd), topOf(folder)]) : [null, null];
  if (!cwd || !there) return { branch: await currentBranchOf(folder), worktree: null };
  const isSame = own !== null && resolve(own) === resolve(there);
  return {
    branch: await currentBranchOf(cwd),
    worktree: isSame ? null : { path: there, name: basename(there) },
  };
}

const topOf = (folder: string) => ask(folder, ["rev-parse", "--show-toplevel"]);

/** Returns the folder's current branch. Null on a detached HEAD, without a repository, or if git fails. */
export const currentBranchOf = (folder: string) => ask(folder, ["branch", "--show-current"]);

async function ask(folder: string, args: readonly string[]): Promise<string | null> {
  const answer = await gitRead(folder, args, { timeoutMs: 2_000 }).catch(() => null);
  return answer?.code === 0 ? answer.stdout.trim() || null : null;
}
