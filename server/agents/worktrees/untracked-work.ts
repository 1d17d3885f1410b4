import { gitRun } from "../git/run-git.js";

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
  // A name that is no UTF-8 can't be said, but described. Of what git ignores this takes nothing.
  const isDescribed = (path: string) => path.includes("\uFFFD");
  const pattern = (path: string) => path.replace(/[\\*?[]/g, "\\$&").replaceAll("\uFFFD", "*");
  await add(["--glob-pathspecs", "add", "--sparse"], paths.filter(isDescribed).map(pattern));
  // What the program hides from git was named for a reason: the card has made it its own.
  const named = paths.filter((path) => !isDescribed(path));
  await add(["--literal-pathspecs", "add", "--sparse", "--force"], named);

  async function add(command: readonly string[], files: readonly string[]): Promise<void> {
    if (files.length === 0) return;
    const args = [...command, "--pathspec-from-file=-", "--pathspec-file-nul"];
    const { code, stderr } = await gitRun(worktree, args, { input: files.join("\0") });
    if (code !== 0) throw new Error(stderr.trim() || `git add exited ${code}`);
  }
}
