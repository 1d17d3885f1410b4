import { chmod, mkdir, readdir, rename, rm, rmdir, statfs } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { LeftBehind } from "../../../common/completion/results.js";
import { entryExists } from "../../lib/file-there.js";
import { inBackground } from "../../lib/in-background.js";
import { logFailure } from "../../lib/log.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { runProcess } from "../../lib/process/run-process.js";
import { readJsonFile, updateJsonFile } from "../../store/json-file.js";
import { getRemovedWorktreesDir, getRemovedWorktreesPath } from "../../store/paths.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { withCardLock } from "../session/card-lock.js";
import { moveAcrossFilesystems } from "./copy-files.js";
import { freeName } from "./keep-files.js";
import { isOfTools } from "./made-by-tools.js";
import { areWorktreesDisconnected } from "./worktrees-folder.js";

/**
 * How long a removed worktree keeps everything but its caches. The user may still miss a release that was built there.
 */
const WAIT_MS = 3 * 24 * 60 * 60_000;
/**
 * How much space all removed worktrees together may take up until `WAIT_MS` has passed. They also never take up more
 * than is still free. Above either limit, the oldest are deleted early.
 */
const MAX_WAITING_KB = 5 * 1024 * 1024;

interface RemovedWorktree {
  cardId: string;
  /** The folder's original path. Absent once `kept` is set. */
  from?: string;
  /** The paths in the folder that exist nowhere else. They are never deleted. */
  kept?: readonly string[];
  /** When everything except `kept` is deleted. Absent before that is scheduled, and once it has happened. */
  goesAt?: number;
}

/** Removed worktrees by their current path. */
type RemovedWorktrees = Readonly<Record<string, RemovedWorktree>>;

/**
 * Moves a folder to the removed worktrees and returns its new path. On the same disk that is a single rename: it can't
 * be interrupted half-way, is fast with any number of files, and works with files of other accounts. `part` is the
 * repository's name, if the card works in several.
 */
export async function moveToRemoved(folder: string, cardId: string, part = ""): Promise<string> {
  const top = getRemovedWorktreesDir();
  const removedPath = join(top, await freeName(top, join(assertPlainName(cardId, "card id"), part)));
  await mkdir(dirname(removedPath), { recursive: true, mode: 0o700 });
  await note(removedPath, { cardId, from: folder });
  await moveAcrossFilesystems(folder, removedPath);
  return removedPath;
}

/**
 * Moves folders back whose removal was interrupted before `kept` was set, because the server was killed. Git and the
 * card's agent then find them again, and the next removal starts over. Never throws.
 */
export async function undoInterruptedRemovals(): Promise<void> {
  for (const [removedPath, { cardId, from }] of Object.entries(await readRemoved())) {
    if (from === undefined) continue;
    // Hold the card's lock, because a completion may be removing the worktree right now.
    await withCardLock(cardId, () => moveBack(removedPath)).catch((error: unknown) =>
      logFailure("worktree", `${removedPath} could not be moved back to ${from}`, error),
    );
  }
}

async function moveBack(removedPath: string): Promise<void> {
  const { cardId, from } = (await readRemoved())[removedPath] ?? {};
  if (cardId === undefined || from === undefined || (await areWorktreesDisconnected(removedPath))) return;
  const isMoved = await entryExists(removedPath);
  // The agent may have continued at the old path. Then keep everything that was moved, and report it when the card is
  // completed.
  if (isMoved && (await entryExists(from)))
    return note(removedPath, { cardId, kept: await readdir(removedPath) });
  if (isMoved) await rename(removedPath, from);
  await note(removedPath, undefined);
}

/**
 * Deletes a removed worktree, except for the `kept` paths: its caches at once, and its other files after some days, or
 * also at once with `isNow`.
 */
export async function scheduleDeletion(
  removedPath: string,
  cardId: string,
  kept: readonly string[] = [],
  { isNow = false } = {},
): Promise<void> {
  await note(removedPath, { cardId, kept, goesAt: Date.now() + (isNow ? 0 : WAIT_MS) });
  const stays = new Set(kept);
  const clearing = clear(removedPath, (path) => !stays.has(path) && (path.endsWith("/") || isOfTools(path)));
  inBackground(
    "worktree",
    `${removedPath} is not cleared yet`,
    clearing.then(() => clearRemovedWorktrees(Date.now(), removedPath)),
  );
}

/** Returns the files that existed only in a card's removed worktrees, and where they are now. */
export async function findKeptFiles(cardId: string): Promise<LeftBehind[]> {
  const leftBehind: LeftBehind[] = [];
  for (const [path, { kept = [], ...removed }] of Object.entries(await readRemoved())) {
    const isKept = removed.cardId === cardId && kept.length > 0 && (await entryExists(path));
    if (isKept) leftBehind.push({ path, files: [...kept] });
  }
  return leftBehind;
}

let lastClearing = Promise.resolve();
/** The sizes of removed worktrees in kilobytes, by path. Measuring all of them takes long, and they rarely change. */
const sizes = new Map<string, number>();

/**
 * Deletes removed worktrees that have waited long enough or take up too much space, except for their `kept` paths.
 * Measures `changed` again. Calls run one after another, otherwise a late one could delete a card's next folder, which
 * may get the same path.
 */
export function clearRemovedWorktrees(now = Date.now(), changed = ""): Promise<void> {
  const clearing = lastClearing.then(() => {
    sizes.delete(changed);
    return clearWaiting(now);
  });
  lastClearing = clearing.catch(() => undefined);
  return clearing;
}

async function clearWaiting(now: number): Promise<void> {
  const waiting = Object.entries(await readRemoved())
    .flatMap(([removedPath, { goesAt, ...removed }]) =>
      goesAt === undefined ? [] : { removedPath, goesAt, ...removed },
    )
    .sort((one, other) => other.goesAt - one.goesAt);
  let used = 0;
  for (const { removedPath, cardId, kept = [], goesAt } of waiting) {
    // If the folder's disk isn't connected, keep the record, otherwise the folder would never be found again.
    if (!(await entryExists(removedPath)) && (await areWorktreesDisconnected(removedPath))) continue;
    const size = goesAt > now ? await sizeOf(removedPath) : Number.POSITIVE_INFINITY;
    if (used + size <= Math.min(MAX_WAITING_KB, await freeSpaceAt(removedPath))) {
      used += size;
      continue;
    }
    const stays = new Set(kept);
    await clear(removedPath, (path) => !stays.has(path));
    await note(removedPath, (await entryExists(removedPath)) ? { cardId, kept } : undefined);
  }
}

/**
 * Removed worktrees that should have been deleted completely but still exist, because only root can delete files that
 * containers wrote.
 */
export async function undeletedWorktrees(): Promise<string[]> {
  const paths: string[] = [];
  for (const [removedPath, { kept, goesAt }] of Object.entries(await readRemoved())) {
    if (kept?.length === 0 && goesAt === undefined && (await entryExists(removedPath)))
      paths.push(removedPath);
  }
  return paths;
}

/** The free space on a folder's disk, in kilobytes. */
async function freeSpaceAt(folder: string): Promise<number> {
  return statfs(folder).then(
    ({ bavail, bsize }) => (bavail * bsize) / 1024,
    () => 0,
  );
}

/** Returns the size of a folder in kilobytes. */
async function sizeOf(folder: string): Promise<number> {
  const known = sizes.get(folder);
  if (known !== undefined) return known;
  const { stdout } = await runProcess("du", ["-sk", folder]);
  const size = Number.parseInt(stdout, 10) || 0;
  sizes.set(folder, size);
  return size;
}

async function readRemoved(): Promise<RemovedWorktrees> {
  return (await readJsonFile<RemovedWorktrees>(getRemovedWorktreesPath())) ?? {};
}

async function note(removedPath: string, removed: RemovedWorktree | undefined): Promise<void> {
  await updateJsonFile(getRemovedWorktreesPath(), (known) => ({ ...known, [removedPath]: removed }));
}

/**
 * Deletes the files and subfolders of a folder for which `mayGo` returns true, and then the folder itself if it is
 * empty. The paths of folders end with "/".
 */
async function clear(top: string, mayGo: (path: string) => boolean, folder = ""): Promise<void> {
  const entries = await readdir(join(top, folder), { withFileTypes: true }).catch(() => []);
  const paths = entries.map((entry) => folder + entry.name + (entry.isDirectory() ? "/" : "")).filter(mayGo);
  // Make the folder writable, because some tools, such as Go, write-protect their caches.
  if (paths.length > 0) await chmod(join(top, folder), 0o700).catch(() => undefined);
  // Ignore files that can't be deleted, for example because a container wrote them with another account.
  await mapInParallel(paths, FILES_AT_ONCE, async (path) => {
    if (!path.endsWith("/")) await rm(join(top, path)).catch(() => undefined);
  });
  for (const path of paths) if (path.endsWith("/")) await clear(top, mayGo, path);
  // If something is left in the folder, this fails and the folder stays.
  await rmdir(join(top, folder)).catch(() => undefined);
}
