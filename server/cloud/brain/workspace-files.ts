import { mkdir, readdir, realpath, stat, writeFile } from "node:fs/promises";
import { dirname, join, parse, relative, sep } from "node:path";
import { conflictName, HALF_WRITTEN } from "../../agents/memory/conflict-name.js";
import {
  changeSyncedWorkspace,
  syncedWorkspace,
  withWorkspaceLock,
  writeIntoWorkspace,
} from "../../agents/memory/synced-workspace.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { errorCode, isMissing } from "../../lib/file-error.js";
import { readPinnedFile } from "../../lib/pinned-file.js";

const MAX_FILE_BYTES = 32 * 1024 * 1024;

/** A synced file. `key` is its path in the workspace. `realPath` is its absolute path without symlinks. */
export interface SyncedFile {
  workspace: string;
  key: string;
  realPath: string;
}

/** Null if the file doesn't exist. */
export async function readSyncedFile({ realPath }: Pick<SyncedFile, "realPath">): Promise<Buffer | null> {
  try {
    return await readPinnedFile(realPath, MAX_FILE_BYTES);
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/**
 * Writes the text, unless the file no longer has the `known` text or the sync was aborted. Returns whether it was
 * written.
 */
export function writeSyncedFile(
  { workspace, key, realPath }: SyncedFile,
  text: string,
  known: Buffer | null,
  signal: AbortSignal,
): Promise<boolean> {
  return writeIntoWorkspace(workspace, key, async () => {
    await makeFolders(workspace, dirname(realPath));
    const mode = known ? (await stat(realPath)).mode & 0o777 : 0o666;
    const signature = await replaceFile(realPath, text, {
      mode,
      exactMode: known !== null,
      // If this temporary file is left over, it is cleaned up like a conflict copy.
      temporary: conflictName(realPath, HALF_WRITTEN),
      async mayRename() {
        const current = await readSyncedFile({ realPath });
        return !signal.aborted && (known === null ? current === null : current?.equals(known) === true);
      },
    });
    return signature !== null;
  });
}

/** Creates the folders one by one. Never creates the workspace itself, because it may just have been removed. */
async function makeFolders(workspace: string, folder: string): Promise<void> {
  let path = await realpath(workspace);
  for (const name of relative(path, folder).split(sep).filter(Boolean)) {
    path = join(path, name);
    await mkdir(path).catch((error: unknown) => {
      if (errorCode(error) !== "EEXIST") throw error;
    });
  }
}

/**
 * Saves the losing text in a copy next to its file, unless there is such a copy already. A failed sync is repeated, and
 * would otherwise save the text again.
 */
export async function saveConflictCopy(
  { workspace, key }: Pick<SyncedFile, "workspace" | "key">,
  text: string,
): Promise<void> {
  const folder = join(workspace, dirname(key));
  const { name, ext } = parse(key);
  const copies = (await readdir(folder)).filter(
    (other) => other.startsWith(`${name}.conflict.`) && other.endsWith(ext),
  );
  for (const copy of copies) {
    const known = await readSyncedFile({ realPath: join(folder, copy) }).catch(() => null);
    if (known?.equals(Buffer.from(text))) return;
  }
  const copy = conflictName(key);
  await noteMadeFiles(workspace, [copy]);
  await writeIntoWorkspace(workspace, copy, () =>
    writeFile(join(workspace, copy), text, { flag: "wx", mode: 0o666 }),
  );
}

/**
 * Records files before the sync creates them, so that they can be removed with the card's worktree. It does no harm if
 * one is never created.
 */
export async function noteMadeFiles(workspace: string, keys: readonly string[]): Promise<void> {
  const known = new Set((await syncedWorkspace(workspace))?.made);
  const made = keys.filter((key) => !known.has(key));
  if (made.length === 0) return;
  await withWorkspaceLock(workspace, () =>
    changeSyncedWorkspace(workspace, (current) => ({ made: [...new Set([...current.made, ...made])] })),
  );
}
