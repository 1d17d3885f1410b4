import { lstat } from "node:fs/promises";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { type GitPath, onDisk } from "../git-path.js";
import type { Change } from "./changes.js";
import { SnapshotStepError, type StoreGit } from "./store-git.js";

/** A margin, because timestamps of files can be a few milliseconds behind. */
const CLOCK_MS = 20;
const RENAMES_MS = 30_000;

/**
 * Marks added files that existed before the snapshot, so that a restore keeps them. They aren't in any snapshot: git
 * may have ignored them, or they belonged to a nested repository that no longer exists. A renamed file isn't marked,
 * because a restore brings back its content under the old name.
 */
export async function markOlderFiles(
  git: StoreGit,
  ref: string,
  changes: readonly Change[],
): Promise<Change[]> {
  const added = changes.filter(({ status }) => status === "A").map(({ path }) => path);
  const older = await olderFiles(git, ref, added);
  if (older.size > 0 && changes.some(({ status }) => status === "D"))
    for (const path of await renamedSince(git, ref)) older.delete(path);
  return changes.map((change) => (older.has(change.path) ? { ...change, stays: true } : change));
}

/**
 * Returns the files that were created before the snapshot. If the disk doesn't store creation times, all files count as
 * new.
 */
export async function olderFiles(
  git: StoreGit,
  ref: string,
  paths: readonly GitPath[],
): Promise<Set<GitPath>> {
  if (paths.length === 0) return new Set();
  const recordedAt = await timeOf(git, ref);
  const births = await mapInParallel(paths, FILES_AT_ONCE, async (path) => {
    const stats = await lstat(onDisk(git.workdir, path)).catch(() => null);
    return stats?.birthtimeMs ?? 0;
  });
  const isOlder = (birth = 0) => birth > 0 && birth < recordedAt - CLOCK_MS;
  return new Set(paths.filter((_, at) => isOlder(births[at])));
}

const TIME = "Begun at ";

/**
 * Returns the line of a snapshot's message with the exact time. Git itself only stores seconds, but an agent may create
 * files within the same second.
 */
export const timeNote = (ms: number) => `${TIME}${new Date(ms).toISOString()}`;

async function timeOf(git: StoreGit, ref: string): Promise<number> {
  const commit = await git.step("read", ["cat-file", "commit", ref]);
  const noted = commit.split("\n").find((line) => line.startsWith(TIME));
  if (noted) return Date.parse(noted.slice(TIME.length));
  // Older snapshots only have git's own time.
  return Number(/^committer .* (\d+) [+-]\d+$/m.exec(commit)?.[1] ?? 0) * 1000;
}

/** Returns the new names of renamed files. Uses the index from the last comparison with the folder. */
async function renamedSince(git: StoreGit, ref: string): Promise<GitPath[]> {
  const args = ["diff", "--cached", "--name-status", "--find-renames", "--diff-filter=R", "-z", ref, "--"];
  const options = { index: "index-now", encoding: "latin1", timeoutMs: RENAMES_MS } as const;
  const result = await git.run(args, options);
  if (result.code !== 0) throw new SnapshotStepError("diff", result);
  // Each entry has a status letter, the old name and the new name.
  return result.stdout.split("\0").filter((_, at) => at % 3 === 2);
}
