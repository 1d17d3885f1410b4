import { basename, join } from "node:path";
import { gitRead } from "../../agents/git/run-git.js";

export interface ChangedFile {
  name: string;
  path: string;
}

/** Git then doesn't look through them either. */
const WITHOUT_PACKAGES = ["--", ".", ":(exclude,glob)**/node_modules/**"];

/** The files that differ from a commit, and those that git does not know yet. Empty when git can't say. */
export async function listChangedFiles(
  workspace: string,
  { limit = Number.POSITIVE_INFINITY, since = "HEAD" } = {},
): Promise<ChangedFile[]> {
  try {
    const changed = ["diff", "--name-only", "--relative", "-z", "--no-renames", "--diff-filter=d", since];
    const untracked = ["ls-files", "--others", "--exclude-standard", "-z"];
    const [known, unknown] = await Promise.all(
      [changed, untracked].map(async (args) => {
        const { stdout } = await gitRead(workspace, [...args, ...WITHOUT_PACKAGES], { check: true });
        return stdout.split("\0").filter((path) => path && !path.endsWith("/"));
      }),
    );
    const paths = [...(known ?? []), ...(unknown ?? []).filter((path) => !liesHidden(path))];
    return paths.slice(0, limit).map((path) => ({ name: basename(path), path: join(workspace, path) }));
  } catch {
    return [];
  }
}

/** Whether a folder above a file is hidden; the file itself may be. */
function liesHidden(path: string): boolean {
  return path
    .split("/")
    .slice(0, -1)
    .some((folder) => folder.startsWith("."));
}
