import { basename, resolve } from "node:path";
import { gitRead } from "../../agents/git/run-git.js";

export interface SessionBranchInfo {
  branch: string | null;
  /** Where the agent works, when that is another checkout than the session's folder. */
  worktree: { path: string; name: string } | null;
}

/** On which branch a session's agent works. `cwd` is where it was last seen. */
export async function sessionBranchInfo(folder: string, cwd: string | null): Promise<SessionBranchInfo> {
  // Mostly it works right there, and open windows ask all the time.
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

/** Null on a detached head, and where there is no repository. */
export const currentBranchOf = (folder: string) => ask(folder, ["branch", "--show-current"]);

async function ask(folder: string, args: readonly string[]): Promise<string | null> {
  const answer = await gitRead(folder, args, { timeoutMs: 2_000 }).catch(() => null);
  return answer?.code === 0 ? answer.stdout.trim() || null : null;
}
