import { chmod, type FileHandle, open, realpath, rename, rm, stat } from "node:fs/promises";
import { errorCode, isMissing } from "./file-error.js";

/**
 * Identifies one state of a file. The modification time isn't enough, because successive writes often have the same
 * one.
 */
export type FileSignature = string;

interface ReplaceOptions {
  mode?: number;
  /** Whether to set exactly `mode`, even if the process's umask would remove some rights. */
  exactMode?: boolean;
  /**
   * The file that the text is written to first. Set a unique one in a folder that other programs use as well, because
   * they may use the default name themselves.
   */
  temporary?: string;
  /**
   * Whether to wait until the text is on the disk. Otherwise a power failure can leave the file empty. Pass false for
   * data that can be fetched or created again.
   */
  flush?: boolean;
  /** Called when the text is complete and only the rename is left. If it returns false, the target stays unchanged. */
  mayRename?: () => Promise<boolean>;
}

/**
 * Replaces a file, so that readers see either the old or the new content, never a mix. Returns the signature of the new
 * file. Null if the file wasn't replaced: `mayRename` returned false, or another process has removed the temporary
 * file.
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
    // If another process has taken over our lock, it has also replaced our temporary file. Don't rename that.
    if (!(await mayRename()) || (await signatureOf(temporary)) !== signature) return null;
    await rename(temporary, path);
    isInPlace = true;
    return signature;
  } finally {
    if (!isInPlace) await rm(temporary, { force: true }).catch(() => undefined);
  }
}

/**
 * Creates a file. Removes one that a killed process has left instead of writing into it, because another process may
 * still have it open.
 */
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

/** Replaces a file of another program. Keeps the file's mode. If the path is a symlink, replaces its target. */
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

/** Sets a file's mode. Does nothing if the file already has it, because that would update the file's change time. */
export async function ensureMode(path: string, mode: number): Promise<void> {
  if (((await stat(path)).mode & 0o777) !== mode) await chmod(path, mode);
}
