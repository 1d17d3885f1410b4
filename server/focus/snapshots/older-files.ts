import { lstat } from "node:fs/promises";
import { FILES_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";
import { type GitPath, onDisk } from "../git-path.js";
import type { Change } from "./changes.js";
import { SnapshotStepError, type StoreGit } from "./store-git.js";

/** The system's clock for files runs behind by a few milliseconds. */
const CLOCK_MS = 20;
const RENAMES_MS = 30_000;

/**
 * What a snapshot lacks need not be new: git may have ignored the file then, or left it out with a repository that is
 * gone now. No snapshot holds such a file, so it is marked to stay. One that git recognizes as a recorded file under
 * another name goes: its content comes back where it was.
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

/** Those of the files that were made before the snapshot. Where a disk doesn't know when, a file counts as new. */
export async function olderFiles(
  git: StoreGit,
  ref: string,
  paths: readonly GitPath[],
): Promise<Set<GitPath>> {
  if (paths.length === 0) return new Set();
  const recordedAt = await timeOf(git, ref);
  const births = await mapSideBySide(paths, FILES_AT_ONCE, async (path) => {
    const stats = await lstat(onDisk(git.workdir, path)).catch(() => null);
    return stats?.birthtimeMs ?? 0;
  });
  const isOlder = (birth = 0) => birth > 0 && birth < recordedAt - CLOCK_MS;
  return new Set(paths.filter((_, at) => isOlder(births[at])));
}

const TIME = "Begun at ";

/** Goes into a snapshot's message: git itself counts in seconds, and an agent makes files sooner. */
export const timeNote = (ms: number) => `${TIME}${new Date(ms).toISOString()}`;

async function timeOf(git: StoreGit, ref: string): Promise<number> {
  const commit = await git.step("read", ["cat-file", "commit", ref]);
  const noted = commit.split("\n").find((line) => line.startsWith(TIME));
  if (noted) return Date.parse(noted.slice(TIME.length));
  // Earlier ones have git's own time alone.
  return Number(/^committer .* (\d+) [+-]\d+$/m.exec(commit)?.[1] ?? 0) * 1000;
}

/** The new names of recorded files, by the index in which the folder was just compared. */
async function renamedSince(git: StoreGit, ref: string): Promise<GitPath[]> {
  const args = ["diff", "--cached", "--name-status", "--find-renames", "--diff-filter=R", "-z", ref, "--"];
  const options = { index: "index-now", encoding: "latin1", timeoutMs: RENAMES_MS } as const;
  const result = await git.run(args, options);
  if (result.code !== 0) throw new SnapshotStepError("diff", result);
  // Each has its letter, its old name and its new one.
  return result.stdout.split("\0").filter((_, at) => at % 3 === 2);
}
