import { open } from "node:fs/promises";
import { join } from "node:path";
import { resolveGitEntry } from "../../store/trust/git-scan/git-folders.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { gitRead } from "../git/run-git.js";

const MAX_BYTES = 256 * 1024 * 1024;

/** What a branch would add to its base. */
export interface NewCommits {
  /** The ids of the new commits, and of their folders and files. */
  objects: string[];
  /**
   * The base's commits on which the new ones build. Contains the base's tip if the base can be fast-forwarded, and
   * nothing if the two have no commit in common.
   */
  forks: string[];
}

export async function findNewCommits(repo: string, tip: string, base: string): Promise<NewCommits> {
  // Without `--missing`, a partial clone fetches what it lacks, file by file.
  const options = ["--boundary", "--objects", "--no-object-names", "--missing=allow-any"];
  const args = ["rev-list", ...options, tip, `^${base}`];
  const { stdout } = await gitRead(repo, args, { check: true, maxBytes: MAX_BYTES });
  const ids = stdout.split("\n").filter(Boolean);
  return {
    objects: ids.filter((id) => !id.startsWith("-")),
    forks: ids.flatMap((id) => (id.startsWith("-") ? [id.slice(1)] : [])),
  };
}

/**
 * Writes an agent's new commits to the disk before they are merged. Otherwise the system keeps them in memory for half
 * a minute, and on some laptops for ten minutes. If the power fails in that time, their files are empty, and git can no
 * longer read the base.
 */
export async function flushCommits(repo: string, { objects }: NewCommits): Promise<void> {
  const git = await resolveGitEntry(repo);
  if (!git) return;
  await mapInParallel(objects, FILES_AT_ONCE, (id) =>
    // Ignore missing files. Packed objects have no file of their own, and git itself writes packs to disk at once.
    syncFile(join(git.commonDir, "objects", id.slice(0, 2), id.slice(2))).catch(() => undefined),
  );
}

async function syncFile(path: string): Promise<void> {
  const file = await open(path, "r");
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
