/*
 * Joins git's own status with extra entries for nested repositories that hold work. Callers must
 * tell null from an empty string: null means that some step failed, while an empty string means
 * that no change was found.
 */
import { nestedReposWithWork } from "../../server/agents/git/nested-repos.js";
import { parsePorcelainPaths } from "../../server/agents/git/porcelain.js";
import { SHOW_UNTRACKED } from "../../server/agents/git/remove-worktree.js";
import { gitRead } from "../../server/agents/git/run-git.js";
import { besides, filesOfSync } from "../../server/agents/memory/clear-synced-files.js";

/** What git says of a worktree's changes, with the repositories inside that it overlooks; null when it can't. */
export async function readStatus(worktree: string): Promise<string | null> {
  try {
    const args = [...SHOW_UNTRACKED, "status", "--porcelain", ...besides(await filesOfSync(worktree))];
    const { stdout } = await gitRead(worktree, args, { check: true });
    const known = parsePorcelainPaths(stdout);
    // Paths that git already lists are left out, so that none appears twice.
    const overlooked = (await nestedReposWithWork(worktree)).filter((path) => !known.includes(path));
    // The added lines have the porcelain form of a modified file, so a parser of git's output can
    // read them too.
    return stdout + overlooked.map((path) => ` M ${path}\n`).join("");
  } catch {
    return null;
  }
}
