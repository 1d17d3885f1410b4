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

/** Writes one of the files that were named, by its path in the workspace. */
type PlaceFile = (path: string, data: FileData) => Promise<void>;

/**
 * Puts files into a card's folder for its agent to read. Whoever writes there for the program does it here: git doesn't see
 * them, and for as long as they stay as they are, they are nobody's work.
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
 * As `placeFiles`, for a folder that may have been worked in before: what the card has made of an earlier file stays. Only one
 * that is as the program wrote it is written again.
 */
export function placeNewFiles<T>(
  workspace: string,
  files: readonly string[],
  write: (place: PlaceFile) => Promise<T>,
): Promise<T> {
  return placeBeside(workspace, files, write, (isAsWritten) => isAsWritten !== true);
}

/** The same for long downloads: what nobody has noted is the rest of one that was cut off. */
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

/** A link is none, so that it is refused. */
function isPlainFile(path: string): Promise<boolean> {
  return lstat(path).then(
    (found) => found.isFile(),
    () => false,
  );
}

/** Never fails: without a note they outlive the folder, which loses nothing. */
export async function notePlacedFiles(
  workspace: string,
  digests: ReadonlyMap<string, string>,
): Promise<void> {
  await notePlaced(workspace, [...digests.keys()], { digests }).catch((error: unknown) =>
    logFailure("session", `could not note what was put into ${workspace}`, error),
  );
}

/** The exclude file gets only names that nobody else uses, since the user's own checkout goes by it too. */
async function hideFromGit(workspace: string, files: readonly string[]): Promise<void> {
  const uploads = `${SESSION_FILES.uploads}/`;
  const others = files.filter((file) => !file.startsWith(uploads));
  const names = others.filter((file) => !file.includes("/"));
  await appendGitExclude(workspace, others.length < files.length ? [...names, uploads] : names);
  await hidePlacedFiles(workspace, others).catch((error: unknown) =>
    logFailure("session", `git sees what was put into ${workspace}`, error),
  );
}

/** Keeps files that the system puts into a folder out of the card's commits. Never fails. */
export async function appendGitExclude(folder: string, entries: readonly string[]): Promise<void> {
  try {
    await addExcludeEntries(folder, entries);
  } catch {
    // The files are still needed.
  }
}

/** A link in the repository would take what is written somewhere else. */
export class LeadsOutsideError extends Error {
  override name = "LeadsOutsideError";

  constructor(workspace: string, name: string) {
    super(`${name} leads out of ${workspace}. Nothing was written there.`);
  }
}

/** Makes a folder directly in a workspace, and gives its path. */
export async function workspaceFolder(workspace: string, name: string): Promise<string> {
  const folder = join(workspace, name);
  await mkdir(folder).catch((error) => {
    if (errorCode(error) !== "EEXIST") throw error;
  });
  const top = await realpath(workspace);
  const target = await realpath(folder).catch(() => null);
  // Git's own files lie inside as well, and decide what git runs.
  const isOwn = target && isInside(target, top) && !relative(top, target).split(sep).includes(".git");
  if (!isOwn) throw new LeadsOutsideError(workspace, name);
  return folder;
}

/**
 * Writes a file of a workspace, but never through a link: that fails. Of data that ends early nothing stays, since it
 * would pass for all of it. Gives the digest of what was written.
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

/** A client's file can have gigabytes, and is not read again. */
async function* readThrough(hash: Hash, data: AsyncIterable<Uint8Array>): AsyncIterable<Uint8Array> {
  for await (const piece of data) {
    hash.update(piece);
    yield piece;
  }
}

/** A name from outside as the name of one file, on every system. */
export function cleanFileName(name: string): string {
  const cleaned = name.replace(/[\\/:*?"<>|\u0000-\u001f\u007f-\u009f]/g, "_");
  return /^\.{0,2}$/.test(cleaned) ? "_" : cleaned;
}
