import { resolve } from "node:path";
import { gitRead } from "../../agents/git/run-git.js";
import { GitInputError } from "../errors.js";
import { resolveInWorkspace } from "../files/workspace-path.js";

export interface RepoLocation {
  realRoot: string;
  /** The folder's path in the repository, with a "/" at the end. Empty for the top folder. */
  prefix: string;
  /** Where git stores the index and HEAD of this checkout. */
  gitDir: string;
}

const LOCATE = ["rev-parse", "--is-inside-work-tree", "--show-prefix", "--git-dir"];

/**
 * Finds the repository and checkout that a folder is in. Null if there is none. Throws if git fails for another reason.
 */
export async function repoLocation(folder: string): Promise<RepoLocation | null> {
  const { realRoot } = await resolveInWorkspace(folder, "");
  const found = await gitRead(realRoot, LOCATE, { timeoutMs: 5_000 });
  if (found.code !== 0) {
    if (/not a git repository/i.test(found.stderr)) return null;
    // For example, git refuses to read a repository that belongs to another user.
    throw new Error(found.stderr.trim() || "Git did not answer in time.");
  }
  const [isInside, prefix = "", gitDir = ""] = found.stdout.replace(/\n$/, "").split("\n");
  // A bare repository has no working files.
  if (isInside !== "true") return null;
  return { realRoot, prefix, gitDir: resolve(realRoot, gitDir || ".git") };
}

export async function requireRepo(folder: string): Promise<RepoLocation> {
  const location = await repoLocation(folder);
  if (!location) throw new GitInputError("Not a Git repository");
  return location;
}
