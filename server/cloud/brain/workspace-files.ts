import { mkdir, readdir, realpath, stat, writeFile } from "node:fs/promises";
import { dirname, join, parse, relative, sep } from "node:path";
import { conflictName, HALF_WRITTEN } from "../../agents/memory/conflict-name.js";
import {
  aloneInWorkspace,
  changeSyncedWorkspace,
  syncedWorkspace,
  writeIntoWorkspace,
} from "../../agents/memory/synced-workspace.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { errorCode, isMissing } from "../../lib/file-error.js";
import { readPinnedFile } from "../../lib/pinned-file.js";

const MAX_FILE_BYTES = 32 * 1024 * 1024;

/** A synced file: its path in the workspace, and where that leads. */
export interface SyncedFile {
  workspace: string;
  key: string;
  place: string;
}

/** Null when there is none. */
export async function readSyncedFile({ place }: Pick<SyncedFile, "place">): Promise<Buffer | null> {
  try {
    return await readPinnedFile(place, MAX_FILE_BYTES);
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/**
 * Puts a text in the place of the one that the decision was made on; false when somebody has written there since, or
 * nobody waits for the sync any more.
 */
export function writeSyncedFile(
  { workspace, key, place }: SyncedFile,
  text: string,
  known: Buffer | null,
  signal: AbortSignal,
): Promise<boolean> {
  return writeIntoWorkspace(workspace, key, async () => {
    await makeFolders(workspace, dirname(place));
    const mode = known ? (await stat(place)).mode & 0o777 : 0o666;
    const signature = await replaceFile(place, text, {
      mode,
      exactMode: known !== null,
      // A leftover would be cleared away like a conflict copy.
      temporary: conflictName(place, HALF_WRITTEN),
      async mayRename() {
        const current = await readSyncedFile({ place });
        return !signal.aborted && (known === null ? current === null : current?.equals(known) === true);
      },
    });
    return signature !== null;
  });
}

/** One by one from the workspace on, which is never made: it may have been removed just now. */
async function makeFolders(workspace: string, folder: string): Promise<void> {
  let path = await realpath(workspace);
  for (const name of relative(path, folder).split(sep).filter(Boolean)) {
    path = join(path, name);
    await mkdir(path).catch((error: unknown) => {
      if (errorCode(error) !== "EEXIST") throw error;
    });
  }
}

/** Keeps the losing text beside its file. One that lies there already is enough: a failed sync is tried again. */
export async function layAside(
  { workspace, key }: Pick<SyncedFile, "workspace" | "key">,
  text: string,
): Promise<void> {
  const folder = join(workspace, dirname(key));
  const { name, ext } = parse(key);
  const copies = (await readdir(folder)).filter(
    (other) => other.startsWith(`${name}.conflict.`) && other.endsWith(ext),
  );
  for (const copy of copies) {
    const known = await readSyncedFile({ place: join(folder, copy) }).catch(() => null);
    if (known?.equals(Buffer.from(text))) return;
  }
  const copy = conflictName(key);
  await noteMadeFiles(workspace, [copy]);
  await writeIntoWorkspace(workspace, copy, () =>
    writeFile(join(workspace, copy), text, { flag: "wx", mode: 0o666 }),
  );
}

/** To be noted before they are made. What is noted and never made does no harm. */
export async function noteMadeFiles(workspace: string, keys: readonly string[]): Promise<void> {
  const known = new Set((await syncedWorkspace(workspace))?.made);
  const made = keys.filter((key) => !known.has(key));
  if (made.length === 0) return;
  await aloneInWorkspace(workspace, () =>
    changeSyncedWorkspace(workspace, (current) => ({ made: [...new Set([...current.made, ...made])] })),
  );
}
