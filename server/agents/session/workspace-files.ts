import { constants } from "node:fs";
import { mkdir, open, realpath, rm, writeFile } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { errorCode } from "../../lib/file-error.js";
import { isInside } from "../../lib/paths-inside.js";
import { addExcludeEntries } from "../git/exclude.js";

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
 * would pass for all of it.
 */
export async function writeWorkspaceFile(
  path: string,
  data: string | Uint8Array | AsyncIterable<Uint8Array>,
): Promise<void> {
  const flag = constants.O_WRONLY | constants.O_CREAT | constants.O_TRUNC | (constants.O_NOFOLLOW ?? 0);
  const file = await open(path, flag);
  try {
    await writeFile(file, data);
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  } finally {
    await file.close();
  }
}

/** A name from outside as the name of one file, on every system. */
export function cleanFileName(name: string): string {
  const cleaned = name.replace(/[\\/:*?"<>|\u0000-\u001f\u007f-\u009f]/g, "_");
  return /^\.{0,2}$/.test(cleaned) ? "_" : cleaned;
}
