import { resolve } from "node:path";
import { gitRead } from "../../agents/git/run-git.js";
import { GitInputError } from "../errors.js";
import { resolveInWorkspace } from "../files/workspace-path.js";

export interface RepoLocation {
  realRoot: string;
  /** The folder's own place in the repository, ending in "/"; empty at its top. */
  prefix: string;
  /** Where this checkout keeps its index and its head. */
  gitDir: string;
}

const LOCATE = ["rev-parse", "--is-inside-work-tree", "--show-prefix", "--git-dir"];

/** Null outside a repository. A git that could not answer is an error. */
export async function repoLocation(folder: string): Promise<RepoLocation | null> {
  const { realRoot } = await resolveInWorkspace(folder, "");
  const found = await gitRead(realRoot, LOCATE, { timeoutMs: 5_000 });
  if (found.code !== 0) {
    if (/not a git repository/i.test(found.stderr)) return null;
    // Such as a repository that belongs to somebody else, in which git does nothing.
    throw new Error(found.stderr.trim() || "Git did not answer in time.");
  }
  const [isInside, prefix = "", gitDir = ""] = found.stdout.replace(/\n$/, "").split("\n");
  // A bare repository has no files to look at.
  if (isInside !== "true") return null;
  return { realRoot, prefix, gitDir: resolve(realRoot, gitDir || ".git") };
}

export async function requireRepo(folder: string): Promise<RepoLocation> {
  const location = await repoLocation(folder);
  if (!location) throw new GitInputError("Not a Git repository");
  return location;
}
