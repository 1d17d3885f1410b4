import { basename, join } from "node:path";
import { GitCommandError, gitFailure, gitRead } from "../../agents/git/run-git.js";

export interface ChangedFile {
  name: string;
  path: string;
}

/** Makes git skip installed packages, which also saves time. */
const WITHOUT_PACKAGES = ["--", ".", ":(exclude,glob)**/node_modules/**"];

/** Git's errors for a folder without a repository, and for a repository without a commit. */
const NOTHING_THERE = /not a git repository|(bad revision|ambiguous argument) 'HEAD'/i;

/**
 * Returns the files that differ from a commit, and untracked files outside hidden folders. Empty if the folder isn't in
 * a repository. Throws if git fails for another reason.
 */
export async function listChangedFiles(
  workspace: string,
  { limit = Number.POSITIVE_INFINITY, since = "HEAD" } = {},
): Promise<ChangedFile[]> {
  const changed = ["diff", "--name-only", "--relative", "-z", "--no-renames", "--diff-filter=d", since];
  const untracked = ["ls-files", "--others", "--exclude-standard", "-z"];
  const [known = [], unknown = []] = await Promise.all(
    [changed, untracked].map((args) => listPaths(workspace, [...args, ...WITHOUT_PACKAGES])),
  );
  const paths = [...known, ...unknown.filter((path) => !liesHidden(path))];
  return paths.slice(0, limit).map((path) => ({ name: basename(path), path: join(workspace, path) }));
}

async function listPaths(workspace: string, args: readonly string[]): Promise<string[]> {
  try {
    const { stdout } = await gitRead(workspace, args, { check: true });
    return stdout.split("\0").filter((path) => path && !path.endsWith("/"));
  } catch (error) {
    if (error instanceof GitCommandError && NOTHING_THERE.test(error.stderr)) return [];
    throw gitFailure(error, "the session's folder");
  }
}

/** Whether a file is in a hidden folder. A hidden file in a visible folder doesn't count. */
function liesHidden(path: string): boolean {
  return path
    .split("/")
    .slice(0, -1)
    .some((folder) => folder.startsWith("."));
}
