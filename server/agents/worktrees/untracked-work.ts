import { gitRun } from "../git/run-git.js";

/** Stages untracked files, so that they are committed with the card's other changes. */
export async function includeUntrackedWork(worktree: string, paths: readonly string[]): Promise<void> {
  if (paths.length === 0) return;
  const nested = paths.find((path) => path.endsWith("/"));
  // For a nested repository, git would only record the id of its current commit, and none of its files.
  if (nested) {
    throw new Error(
      `${nested} is a repository of its own. Remove ${nested}.git to include its files, or complete without it.`,
    );
  }
  // File names that aren't valid UTF-8 can't be passed literally, so pass a pattern that matches them. Git doesn't add
  // ignored files for a pattern.
  const isDescribed = (path: string) => path.includes("\uFFFD");
  const pattern = (path: string) => path.replace(/[\\*?[]/g, "\\$&").replaceAll("\uFFFD", "*");
  await add(["--glob-pathspecs", "add", "--sparse"], paths.filter(isDescribed).map(pattern));
  // Pass `--force`, because git ignores files that this program has placed. They are only in `paths` if the card has
  // changed them.
  const named = paths.filter((path) => !isDescribed(path));
  await add(["--literal-pathspecs", "add", "--sparse", "--force"], named);

  async function add(command: readonly string[], files: readonly string[]): Promise<void> {
    if (files.length === 0) return;
    const args = [...command, "--pathspec-from-file=-", "--pathspec-file-nul"];
    const { code, stderr } = await gitRun(worktree, args, { input: files.join("\0") });
    if (code !== 0) throw new Error(stderr.trim() || `git add exited ${code}`);
  }
}
