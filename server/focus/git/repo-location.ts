import { realpath } from "node:fs/promises";
import { resolve } from "node:path";
import { gitRead } from "../../agents/git/run-git.js";
import { GitInputError } from "../errors.js";

export interface RepoLocation {
  realRoot: string;
  /** The folder's own place in the repository, ending in "/"; empty at its top. */
  prefix: string;
  /** Where this checkout keeps its index and its head. */
  gitDir: string;
}

/** Null outside a repository. A git that could not answer is an error. */
export async function repoLocation(folder: string): Promise<RepoLocation | null> {
  const realRoot = await realpath(folder);
  const found = await gitRead(realRoot, ["rev-parse", "--show-prefix", "--git-dir"], { timeoutMs: 5_000 });
  if (found.code === -1) throw new Error(found.stderr.trim() || "Git did not answer in time.");
  if (found.code !== 0) return null;
  const [prefix = "", gitDir = ""] = found.stdout.replace(/\n$/, "").split("\n");
  return { realRoot, prefix, gitDir: resolve(realRoot, gitDir || ".git") };
}

export async function requireRepo(folder: string): Promise<RepoLocation> {
  const location = await repoLocation(folder);
  if (!location) throw new GitInputError("Not a Git repository");
  return location;
}
