import { chmod, type FileHandle, open, realpath, rename, rm, stat } from "node:fs/promises";
import { errorCode, isMissing } from "./file-error.js";

/** Tells two states of a file apart. The time alone does not: successive writes often carry the same one. */
export type FileSignature = string;

interface ReplaceOptions {
  mode?: number;
  /** Sets the mode to the bit, whatever this process takes away from new files. */
  exactMode?: boolean;
  /** Where the text is written first; beside somebody else's file the usual name may be taken by a file of theirs. */
  temporary?: string;
  /** Without it a power cut can leave the file empty. False for what can be fetched or made again. */
  flush?: boolean;
  /** Asked when the text is complete and only the rename is left; a no leaves the target as it is. */
  mayRename?: () => Promise<boolean>;
}

/**
 * Puts new text in the place of a file: readers see the old or the new, never a mix.
 * Gives the signature of the new file, or null when `mayRename` said no.
 */
export async function replaceFile(
  path: string,
  data: string | Uint8Array,
  options: ReplaceOptions = {},
): Promise<FileSignature | null> {
  const { mode = 0o600, exactMode, flush = true, temporary = `${path}.tmp` } = options;
  const { mayRename = async () => true } = options;
  const file = await openNew(temporary, mode);
  let isInPlace = false;
  try {
    let signature: FileSignature;
    try {
      if (exactMode) await file.chmod(mode);
      await file.writeFile(data);
      if (flush) await file.datasync();
      signature = await signatureOfHandle(file);
    } finally {
      await file.close();
    }
    // Whoever took our lock over meanwhile also took the temporary file away.
    if (!(await mayRename()) || (await signatureOf(temporary)) !== signature) return null;
    await rename(temporary, path);
    isInPlace = true;
    return signature;
  } finally {
    if (!isInPlace) await rm(temporary, { force: true }).catch(() => undefined);
  }
}

/** A leftover of a killed process may still be open elsewhere, so it is removed and never written into. */
async function openNew(path: string, mode: number): Promise<FileHandle> {
  for (;;) {
    try {
      return await open(path, "wx", mode);
    } catch (error) {
      if (errorCode(error) !== "EEXIST") throw error;
      await rm(path, { force: true });
    }
  }
}

/** For files that belong to other programs: their mode stays, and a link stays a link. */
export async function replaceForeignFile(path: string, data: string, newFileMode = 0o600): Promise<void> {
  let target = path;
  let mode = newFileMode;
  try {
    target = await realpath(path);
    mode = (await stat(target)).mode & 0o777;
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
  await replaceFile(target, data, { mode });
}

export async function signatureOf(path: string): Promise<FileSignature | null> {
  try {
    return signatureOfStats(await stat(path, { bigint: true }));
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

export async function signatureOfHandle(file: FileHandle): Promise<FileSignature> {
  return signatureOfStats(await file.stat({ bigint: true }));
}

export function signatureOfStats(stats: { mtimeNs: bigint; size: bigint; ino: bigint }): FileSignature {
  return `${stats.mtimeNs}:${stats.size}:${stats.ino}`;
}

/** Sets a mode only where it differs: setting it anew changes the file's change time. */
export async function ensureMode(path: string, mode: number): Promise<void> {
  if (((await stat(path)).mode & 0o777) !== mode) await chmod(path, mode);
}
