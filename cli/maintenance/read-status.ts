import { SHOW_UNTRACKED } from "../../server/agents/git/remove-worktree.js";
import { gitRead } from "../../server/agents/git/run-git.js";

/** What git says of a worktree's changes; null when it can't. */
export async function readStatus(worktree: string): Promise<string | null> {
  const { code, stdout } = await gitRead(worktree, [...SHOW_UNTRACKED, "status", "--porcelain"]).catch(
    () => ({
      code: -1,
      stdout: "",
    }),
  );
  return code === 0 ? stdout : null;
}
