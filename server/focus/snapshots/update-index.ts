import { access, constants, lstat, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { isDiskFullMessage } from "../../lib/file-error.js";
import type { ProcessResult } from "../../lib/process/run-process.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { type GitPath, nulSeparated, onDisk } from "../git-path.js";
import { hasAddedAll, unexpectedErrors } from "./add-errors.js";
import { INDEXES, type IndexName, SnapshotStepError, type StoreGit } from "./store-git.js";

const ADD_MS = 30_000;
/** So many attempts are fine, because each is faster than the one before: git has already stored many of the files. */
const MAX_TRIES = 20;
/**
 * Makes git write all files into a single pack. For the first snapshot of a folder, that is several times as fast as
 * creating and flushing a file for each of them, and the pack is small enough to be compressed at once.
 */
const IN_ONE_PACK = ["core.bigFileThreshold=0", "pack.compression=1"];

/** Updates an index to the current content of the folder, even while other programs change files there. */
export async function updateIndex(git: StoreGit, index: IndexName): Promise<void> {
  await removeLocks(git);
  const deadline = Date.now() + ADD_MS;
  // After the deadline, git only gets a millisecond, and its timeout ends the loop.
  const limits = () => ({ index, timeoutMs: Math.max(1, deadline - Date.now()) });
  // Don't do this if the store has objects, because git would compress all files before it finds that it has them.
  const settings = (await isEmpty(git)) ? IN_ONE_PACK : [];
  let result = await git.run(["add", "-A", "--ignore-errors"], { ...limits(), settings });
  for (let tries = 1; !hasAddedAll(result); tries++) {
    const isDiskFull = isDiskFullMessage(result.stderr);
    // Delete unused objects, which may have filled the disk, so that a later attempt can succeed.
    if (isDiskFull) await git.run(["prune", "--expire=now"], { timeoutMs: ADD_MS });
    if (isDiskFull || result.timedOut || tries === MAX_TRIES) {
      const stderr = unexpectedErrors(result.stderr).join("\n") || result.stderr;
      throw new SnapshotStepError("add", { ...result, stderr });
    }
    // Remove the lock files again, because git crashes and leaves them if a file shrinks while git reads it.
    await removeLocks(git);
    // The index only saves time, so a damaged one can be deleted.
    if (/^fatal: (?:.*: )?index file /m.test(result.stderr)) await rm(join(git.dir, index), { force: true });
    result = await addFilesByName(git, limits);
  }
  await dropNestedRepositories(git, index);
}

/** Whether a store has no objects yet. A new one usually has those of the folder's last session. */
async function isEmpty({ dir }: StoreGit): Promise<boolean> {
  const folders = ["objects", "objects/pack"].map((name) => readdir(join(dir, name)).catch(() => []));
  // `git init` creates these two folders.
  return (await Promise.all(folders)).flat().every((name) => name === "info" || name === "pack");
}

/** Removes git's lock files. This is safe, because only one git process at a time works in the store. */
async function removeLocks({ dir }: StoreGit): Promise<void> {
  await Promise.all(INDEXES.map((index) => rm(join(dir, `${index}.lock`), { force: true })));
}

/**
 * Adds the files by name, because `add -A` stops if a single file disappears while it runs, such as a temporary file of
 * a build. In a list of names, files that no longer exist don't matter.
 */
async function addFilesByName(
  git: StoreGit,
  limits: () => { index: IndexName; timeoutMs: number },
): Promise<ProcessResult> {
  const listing = await git.run(["ls-files", "-z", "-o", "--exclude-standard"], {
    ...limits(),
    encoding: "latin1",
  });
  if (listing.code !== 0) return listing;
  // Skip nested repositories without a commit, which git lists with a "/" at the end.
  const found = listing.stdout.split("\0").filter((path) => path !== "" && !path.endsWith("/"));
  const isReadable = await mapInParallel(found, FILES_AT_ONCE, (path) => canRead(git.workdir, path));
  const added = await git.run(["update-index", "-z", "--add", "--remove", "--replace", "--stdin"], {
    ...limits(),
    encoding: "latin1",
    input: nulSeparated(found.filter((_, at) => isReadable[at])),
  });
  return added.code === 0 ? git.run(["add", "-u", "--ignore-errors"], limits()) : added;
}

async function canRead(workdir: string, path: GitPath): Promise<boolean> {
  const file = onDisk(workdir, path);
  try {
    // Don't check the target of a symlink, because git only stores its path.
    if (!(await lstat(file)).isSymbolicLink()) await access(file, constants.R_OK);
    return true;
  } catch {
    return false;
  }
}

/** Removes nested repositories from the index. They have their own history and don't belong in a snapshot. */
async function dropNestedRepositories(git: StoreGit, index: IndexName): Promise<void> {
  try {
    const entries = await git.step("add", ["ls-files", "-s", "-z"], { index, encoding: "latin1" });
    // Most folders have none, so don't split the list, which may be very long.
    if (!entries.includes("160000 ")) return;
    const nested = entries
      .split("\0")
      .filter((entry) => entry.startsWith("160000 "))
      .map((entry) => entry.slice(entry.indexOf("\t") + 1));
    if (nested.length === 0) return;
    const args = ["update-index", "--force-remove", "-z", "--stdin"];
    await git.step("add", args, { index, encoding: "latin1", input: nulSeparated(nested) });
  } catch (error) {
    await rm(join(git.dir, index), { force: true });
    throw error;
  }
}
