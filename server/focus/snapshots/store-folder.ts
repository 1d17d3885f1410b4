import type { Dirent } from "node:fs";
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { HEAVY_FOLDER_NAMES } from "../../../common/focus/snapshots.js";
import { isMissing } from "../../lib/file-error.js";
import { isInside } from "../../lib/paths-inside.js";
import { getDataDir } from "../../store/paths.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { isTooBroadToWatch, realPathOr } from "../watch/too-broad.js";
import { shareObjects } from "./share-objects.js";
import { INDEXES, type StoreGit } from "./store-git.js";
import { numberedStore, storesOf } from "./stores.js";

/** This file contains the path of the recorded folder. It is written last, so a store without it is incomplete. */
const MARKER = "focus-workdir";

/**
 * Keeps git from converting line endings and encodings and from running filters, so that a restore brings back the
 * exact bytes.
 */
const ATTRIBUTES = "* -text -ident -filter !working-tree-encoding\n";

/**
 * Returns the working folder that a store belongs to. Null if there is no store. Throws if the store can't be read,
 * because it would otherwise be replaced and all its turns lost.
 */
async function recordedFolder(dir: string): Promise<string | null> {
  try {
    return await readFile(join(dir, MARKER), "utf8");
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/** Whether the store exists and belongs to this working folder. Throws if that can't be read. */
export async function isStoreOf({ dir, workdir }: Pick<StoreGit, "dir" | "workdir">): Promise<boolean> {
  const recorded = await recordedFolder(dir);
  if (recorded === null) return false;
  // The same folder can have several paths, for example with a slash at the end.
  return recorded === workdir || (await realPathOr(recorded)) === (await realPathOr(workdir));
}

/**
 * Returns the session's store for this folder, or the path for a new one. The session keeps the stores of its other
 * folders.
 */
export async function findStore(first: string, workdir: string): Promise<string> {
  for (const dir of await storesOf(first)) if (await isStoreOf({ dir, workdir })) return dir;
  for (let number = 1; ; number++) {
    const dir = numberedStore(first, number);
    if ((await recordedFolder(dir)) === null) return dir;
  }
}

/** Creates the store. Replaces one that belongs to another working folder. */
export async function makeStore(git: StoreGit): Promise<void> {
  const { dir, workdir } = git;
  await rm(dir, { recursive: true, force: true });
  // Don't create parent folders. If the session has been deleted in the meantime, this must fail.
  await mkdir(dir, { mode: 0o700 });
  await git.init();
  await shareObjects(dir, (other) => isStoreOf({ dir: other, workdir }));
  await mkdir(join(dir, "info"), { recursive: true });
  const heavy = HEAVY_FOLDER_NAMES.filter((name) => name !== ".git");
  await writeFile(join(dir, "info/exclude"), heavy.map((name) => `${name}/\n`).join(""));
  await writeFile(join(dir, "info/attributes"), ATTRIBUTES);
  await writeFile(join(dir, MARKER), workdir);
}

/**
 * Throws if the folder contains the home folder or our data directory, because a restore would then also revert all
 * sessions and the user's keys.
 */
export async function assertRecordable({ dir, workdir }: StoreGit): Promise<void> {
  const [folder, isTooBroad, ...own] = await Promise.all([
    realPathOr(workdir),
    isTooBroadToWatch(workdir),
    realPathOr(dirname(dir)),
    realPathOr(getDataDir()),
  ]);
  if (isTooBroad || own.some((path) => isInside(path, folder))) {
    throw new Error("This folder is too large to record. Choose a project folder.");
  }
}

/** Files that a stopped git process leaves: parts of large files, and lock files that would block every later call. */
const LEFTOVER = /^(?:\.?tmp[-_].+|.+\.lock|gc\.pid)$/;

/**
 * Removes what a stopped git process has left. Only call this while holding the store's lock, because then none of
 * these files is in use.
 */
export async function removeLeftovers({ dir }: StoreGit): Promise<void> {
  const files = await removeLeftoversIn(dir, { recursive: true });
  const objects = files.filter(({ name }) => OBJECT.test(name)).map(pathOf);
  const areEmpty = await mapInParallel(objects, FILES_AT_ONCE, async (path) => (await sizeOf(path)) === 0);
  const empty = objects.filter((_, at) => areEmpty[at]);
  if (empty.length === 0) return;
  // A power cut can leave empty objects. Git would treat them as stored, and the indexes still refer to them, so delete
  // both.
  for (const path of [...empty, ...INDEXES.map((index) => join(dir, index))]) await rm(path, { force: true });
}

/**
 * Like `removeLeftovers`, but after packing. Skips the folders with single objects, because packing leaves no files in
 * them, and there may be very many objects.
 */
export async function removeLeftoversOfPacking({ dir }: StoreGit): Promise<void> {
  for (const folder of [dir, join(dir, "objects/pack")])
    await removeLeftoversIn(folder, { recursive: false });
}

/**
 * The name of a file with a single object: the object's id without its first two characters, which are the name of the
 * folder.
 */
const OBJECT = /^[0-9a-f]{38}$/;

const pathOf = ({ parentPath, name }: Dirent) => join(parentPath, name);

const sizeOf = (path: string) =>
  stat(path).then(
    ({ size }) => size,
    () => null,
  );

/** Removes a folder's leftover files, and returns the remaining entries. */
async function removeLeftoversIn(folder: string, { recursive }: { recursive: boolean }): Promise<Dirent[]> {
  const entries = await readdir(folder, { recursive, withFileTypes: true }).catch(() => []);
  const left = entries.filter(({ name }) => LEFTOVER.test(name));
  for (const entry of left) await rm(pathOf(entry), { recursive: true, force: true });
  return left.length > 0 ? entries.filter(({ name }) => !LEFTOVER.test(name)) : entries;
}
