import type { Dirent } from "node:fs";
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { HEAVY_FOLDER_NAMES } from "../../../common/focus/snapshots.js";
import { isMissing } from "../../lib/file-error.js";
import { isInside } from "../../lib/paths-inside.js";
import { getDataDir } from "../../store/paths.js";
import { FILES_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";
import { isTooBroadToWatch, realPathOr } from "../watch/too-broad.js";
import { shareObjects } from "./share-objects.js";
import { INDEXES, type StoreGit } from "./store-git.js";
import { numberedStore, storesOf } from "./stores.js";

/** Names the folder whose states are kept. It is written last, so that a store without it is not whole. */
const MARKER = "focus-workdir";

/** Line ends, encodings and filters are left alone: what comes back is what was there, to the byte. */
const ATTRIBUTES = "* -text -ident -filter !working-tree-encoding\n";

/** Null without a store. Fails when it can't say: one that can't be read now would be made anew, and all turns lost. */
async function recordedFolder(dir: string): Promise<string | null> {
  try {
    return await readFile(join(dir, MARKER), "utf8");
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/** Whether the store is there, and holds the states of this working folder and no other. Fails when it can't say. */
export async function isStoreOf({ dir, workdir }: Pick<StoreGit, "dir" | "workdir">): Promise<boolean> {
  const recorded = await recordedFolder(dir);
  if (recorded === null) return false;
  // One folder can be written in several ways, as with a slash at its end.
  return recorded === workdir || (await realPathOr(recorded)) === (await realPathOr(workdir));
}

/** Where a session keeps the states of this folder, or will: what it has of its other folders stays. */
export async function findStore(first: string, workdir: string): Promise<string> {
  for (const dir of await storesOf(first)) if (await isStoreOf({ dir, workdir })) return dir;
  for (let number = 1; ; number++) {
    const dir = numberedStore(first, number);
    if ((await recordedFolder(dir)) === null) return dir;
  }
}

/** Makes the store, in place of one that belongs to another working folder. */
export async function makeStore(git: StoreGit): Promise<void> {
  const { dir, workdir } = git;
  await rm(dir, { recursive: true, force: true });
  // Its session may have been discarded meanwhile, and must not come back as an empty folder.
  await mkdir(dir, { mode: 0o700 });
  await git.init();
  await shareObjects(dir, (other) => isStoreOf({ dir: other, workdir }));
  await mkdir(join(dir, "info"), { recursive: true });
  const heavy = HEAVY_FOLDER_NAMES.filter((name) => name !== ".git");
  await writeFile(join(dir, "info/exclude"), heavy.map((name) => `${name}/\n`).join(""));
  await writeFile(join(dir, "info/attributes"), ATTRIBUTES);
  await writeFile(join(dir, MARKER), workdir);
}

/** A restore in such a folder would rewind every session, and the keys of the user with them. */
export async function assertRecordable({ dir, workdir }: StoreGit): Promise<void> {
  const [folder, isTooBroad, ...own] = await Promise.all([
    realPathOr(workdir),
    isTooBroadToWatch(workdir),
    realPathOr(dirname(dir)),
    realPathOr(getDataDir()),
  ]);
  if (isTooBroad || own.some((path) => isInside(path, folder))) {
    throw new Error("This folder is too large to record; pick a project folder.");
  }
}

/** What a git that was stopped leaves: pieces of large files, and locks that would stop every later one. */
const LEFTOVER = /^(?:\.?tmp[-_].+|.+\.lock|gc\.pid)$/;

/** Only the store's own jobs may call this: nobody else works in it, so none of these files is in use. */
export async function removeLeftovers({ dir }: StoreGit): Promise<void> {
  const files = await removeLeftoversIn(dir, { recursive: true });
  const objects = files.filter(({ name }) => OBJECT.test(name)).map(placeOf);
  const areEmpty = await mapSideBySide(objects, FILES_AT_ONCE, async (path) => (await sizeOf(path)) === 0);
  const empty = objects.filter((_, at) => areEmpty[at]);
  if (empty.length === 0) return;
  // So a power cut leaves them. Git takes each for stored, and what its indexes know for recorded.
  for (const path of [...empty, ...INDEXES.map((index) => join(dir, index))]) await rm(path, { force: true });
}

/** The same after packing, which leaves none among the single objects, and there may be very many of those. */
export async function removeLeftoversOfPacking({ dir }: StoreGit): Promise<void> {
  for (const folder of [dir, join(dir, "objects/pack")])
    await removeLeftoversIn(folder, { recursive: false });
}

/** The rest of an object's name is that of its folder. */
const OBJECT = /^[0-9a-f]{38}$/;

const placeOf = ({ parentPath, name }: Dirent) => join(parentPath, name);

const sizeOf = (path: string) =>
  stat(path).then(
    ({ size }) => size,
    () => null,
  );

/** Gives what stays. */
async function removeLeftoversIn(folder: string, { recursive }: { recursive: boolean }): Promise<Dirent[]> {
  const entries = await readdir(folder, { recursive, withFileTypes: true }).catch(() => []);
  const left = entries.filter(({ name }) => LEFTOVER.test(name));
  for (const entry of left) await rm(placeOf(entry), { recursive: true, force: true });
  return left.length > 0 ? entries.filter(({ name }) => !LEFTOVER.test(name)) : entries;
}
