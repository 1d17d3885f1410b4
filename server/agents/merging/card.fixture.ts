import { access, mkdir, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { git, makeRepo, type RepoOptions } from "../../../test/bench/index.js";
import type { SyncedBugKeys } from "./capture.js";

export const nothingSynced: SyncedBugKeys = {
  readSyncWrittenBugKeys: async () => new Set(),
  readSyncRemovedBugKeys: async () => new Set(),
};

export async function write(folder: string, files: Record<string, string>): Promise<void> {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
}

/** Commits files, including new ones, and returns the commit. */
export async function commit(folder: string, files: Record<string, string>): Promise<string> {
  await write(folder, files);
  await git(folder, "add", "--force", "--", ...Object.keys(files));
  await git(folder, "commit", "--quiet", "-m", `write ${Object.keys(files).join(" ")}`);
  return git(folder, "rev-parse", "HEAD");
}

export interface CardCheckout {
  repo: string;
  /** The card's worktree, on the branch "plenara/card". */
  worktree: string;
}

export async function makeCard(options: RepoOptions = {}): Promise<CardCheckout> {
  const repo = await makeRepo(options);
  const worktree = join(repo, "../card");
  await git(repo, "worktree", "add", "--quiet", "-b", "plenara/card", worktree);
  return { repo, worktree };
}

/** Another clone of the repository's remote, for a colleague. */
export async function makeColleague(repo: string): Promise<string> {
  const clone = join(repo, "../colleague");
  await git(dirname(repo), "clone", "--quiet", join(repo, "../origin.git"), basename(clone));
  return clone;
}

export function isThere(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}
