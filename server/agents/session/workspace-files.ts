import { createHash, type Hash } from "node:crypto";
import { constants } from "node:fs";
import { lstat, mkdir, open, realpath, rm, writeFile } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { digestOf } from "../../lib/digest.js";
import { errorCode } from "../../lib/file-error.js";
import { logFailure } from "../../lib/log.js";
import { isInside } from "../../lib/paths-inside.js";
import { notePlaced, placedFiles } from "../memory/placed-files.js";
import { addExcludeEntries, hidePlacedFiles } from "../worktrees/exclude.js";
import { SESSION_FILES } from "./session-files.js";

type FileData = string | Uint8Array | AsyncIterable<Uint8Array>;

/** Writes one of the files whose paths were passed to `placeFiles`. */
type PlaceFile = (path: string, data: FileData) => Promise<void>;

/**
 * Writes files into a card's folder for its agent to read. All files that Plenara puts there must go through here: this
 * hides them from git, and records them so that they don't count as work until a user or an agent changes them.
 */
export async function placeFiles<T>(
  workspace: string,
  files: readonly string[],
  write: (place: PlaceFile) => Promise<T>,
): Promise<T> {
  await hideFromGit(workspace, files);
  const digests = new Map<string, string>();
  try {
    return await write(async (path, data) => {
      digests.set(path, await writeWorkspaceFile(join(workspace, path), data));
    });
  } finally {
    await notePlacedFiles(workspace, digests);
  }
}

/**
 * Like `placeFiles`, for a folder that an agent may have worked in. Keeps files that the card has changed, and only
 * replaces those that are still as Plenara wrote them.
 */
export function placeNewFiles<T>(
  workspace: string,
  files: readonly string[],
  write: (place: PlaceFile) => Promise<T>,
): Promise<T> {
  return placeBeside(workspace, files, write, (isAsWritten) => isAsWritten !== true);
}

/**
 * Like `placeNewFiles`, for long downloads. Also replaces files that have no record, because they are left from an
 * interrupted download.
 */
export function placeDownloads<T>(
  workspace: string,
  files: readonly string[],
  write: (place: PlaceFile) => Promise<T>,
): Promise<T> {
  return placeBeside(workspace, files, write, (isAsWritten) => isAsWritten === false);
}

async function placeBeside<T>(
  workspace: string,
  files: readonly string[],
  write: (place: PlaceFile) => Promise<T>,
  isTheCards: (isAsWritten: boolean | undefined) => boolean,
): Promise<T> {
  const placed = await placedFiles(workspace);
  const areTheCards = await Promise.all(
    files.map(async (file) => isTheCards(placed.get(file)) && (await isPlainFile(join(workspace, file)))),
  );
  const others = new Set(files.filter((_, index) => !areTheCards[index]));
  return placeFiles(workspace, [...others], (place) =>
    write(async (path, data) => {
      if (others.has(path)) await place(path, data);
    }),
  );
}

/**
 * Checks whether a file exists and isn't a link. A link doesn't count as the card's file, so that writing to it fails.
 */
function isPlainFile(path: string): Promise<boolean> {
  return lstat(path).then(
    (found) => found.isFile(),
    () => false,
  );
}

/**
 * Records files that Plenara has put into a card's folder. Never throws: without a record, the files are kept when the
 * folder is removed, so nothing is lost.
 */
export async function notePlacedFiles(
  workspace: string,
  digests: ReadonlyMap<string, string>,
): Promise<void> {
  await notePlaced(workspace, [...digests.keys()], { digests }).catch((error: unknown) =>
    logFailure("session", `could not note what was put into ${workspace}`, error),
  );
}

/**
 * Hides files from git. The exclude file only gets names that nobody else uses, because it also applies to the user's
 * own checkout.
 */
async function hideFromGit(workspace: string, files: readonly string[]): Promise<void> {
  const uploads = `${SESSION_FILES.uploads}/`;
  const others = files.filter((file) => !file.startsWith(uploads));
  const names = others.filter((file) => !file.includes("/"));
  await appendGitExclude(workspace, others.length < files.length ? [...names, uploads] : names);
  await hidePlacedFiles(workspace, others).catch((error: unknown) =>
    logFailure("session", `git sees what was put into ${workspace}`, error),
  );
}

/** Keeps files that Plenara puts into a folder out of the card's commits. Never throws. */
export async function appendGitExclude(folder: string, entries: readonly string[]): Promise<void> {
  try {
    await addExcludeEntries(folder, entries);
  } catch {
    // The files are needed even if this fails.
  }
}

/** Thrown if a link in the repository would lead a file out of the workspace. */
export class LeadsOutsideError extends Error {
  override name = "LeadsOutsideError";

  constructor(workspace: string, name: string) {
    super(`${name} leads out of ${workspace}. Nothing was written there.`);
  }
}

/** Creates a folder directly in a workspace and returns its path. Throws if a link there leads outside. */
export async function workspaceFolder(workspace: string, name: string): Promise<string> {
  const folder = join(workspace, name);
  await mkdir(folder).catch((error) => {
    if (errorCode(error) !== "EEXIST") throw error;
  });
  const top = await realpath(workspace);
  const target = await realpath(folder).catch(() => null);
  // Refuse git's own folder, too. It's inside of the workspace, but its files determine what git runs.
  const isOwn = target && isInside(target, top) && !relative(top, target).split(sep).includes(".git");
  if (!isOwn) throw new LeadsOutsideError(workspace, name);
  return folder;
}

/**
 * Writes a file in a workspace and returns its checksum. Throws if the file is a link. If the data ends early, deletes
 * the file, because it would look complete.
 */
export async function writeWorkspaceFile(path: string, data: FileData): Promise<string> {
  const flag = constants.O_WRONLY | constants.O_CREAT | constants.O_TRUNC | (constants.O_NOFOLLOW ?? 0);
  const file = await open(path, flag);
  try {
    if (typeof data === "string" || data instanceof Uint8Array) {
      await writeFile(file, data);
      return digestOf(data);
    }
    const hash = createHash("sha256");
    await writeFile(file, readThrough(hash, data));
    return hash.digest("hex");
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  } finally {
    await file.close();
  }
}

/** Calculates the checksum while writing, because a client's file can have gigabytes and shouldn't be read again. */
async function* readThrough(hash: Hash, data: AsyncIterable<Uint8Array>): AsyncIterable<Uint8Array> {
  for await (const piece of data) {
    hash.update(piece);
    yield piece;
  }
}

/** Turns a name from outside into a file name that is valid on every operating system. */
export function cleanFileName(name: string): string {
  const cleaned = name.replace(/[\\/:*?"<>|\u0000-\u001f\u007f-\u009f]/g, "_");
  return /^\.{0,2}$/.test(cleaned) ? "_" : cleaned;
}
