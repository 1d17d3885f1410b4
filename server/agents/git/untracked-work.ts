import { gitRun } from "./run-git.js";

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
