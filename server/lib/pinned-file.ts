import { constants, type Stats } from "node:fs";
import { type FileHandle, lstat, open, readlink, realpath } from "node:fs/promises";
import { errorCode } from "./file-error.js";

export type PinnedFileProblem =
  | "link"
  /** There is a pipe, a folder or a device instead of a file. */
  | "no-file"
  /** The file has a second name (a hard link), possibly outside the folder in which it was found. */
  | "named-twice"
  | "too-large"
  /** The path leads to another file than when the caller checked it, or the file has grown since. */
  | "changed";

export class PinnedFileError extends Error {
  override name = "PinnedFileError";
  readonly problem: PinnedFileProblem;

  constructor(problem: PinnedFileProblem, sentence: string) {
    super(sentence);
    this.problem = problem;
  }
}

/** A file as it was when its folder was listed. */
export type ListedFile = Pick<Stats, "dev" | "ino" | "size">;

export interface PinnedFileRules {
  /** Rejects any file other than the listed one, and a file that has grown since. */
  listed?: ListedFile;
  /** Whether to reject a file that has a second name (a hard link). */
  isAlone?: boolean;
  /**
   * Whether the path contained no symlinks when the caller checked it. The file is then rejected if the path contains
   * one now.
   */
  isRealPath?: boolean;
}

const CHUNK_BYTES = 64 * 1024;

/**
 * Reads a file from a folder in which strangers can write. Rejects a name that is a symlink, which could lead anywhere,
 * or a pipe, which could block forever. The checks use the opened file, so that it can't be exchanged before it is
 * read.
 */
export function readPinnedFile(
  path: string,
  maxBytes: number,
  { listed, isAlone = false, isRealPath = false }: PinnedFileRules = {},
): Promise<Buffer> {
  return withPinnedFile(path, async (file, { dev, ino, size, nlink }) => {
    if (listed && (dev !== listed.dev || ino !== listed.ino)) throw changed(path);
    if (isAlone && nlink > 1) throw new PinnedFileError("named-twice", `${path} has several names`);
    if (isRealPath && (await openPathOf(file, path)) !== path) throw changed(path);
    const bytes = size > maxBytes ? null : await readUpTo(file, maxBytes + 1, size);
    if (!bytes || bytes.length > maxBytes)
      throw new PinnedFileError("too-large", `${path} is larger than ${maxBytes} bytes`);
    if (listed && bytes.length > listed.size) throw changed(path);
    return bytes;
  });
}

/** Returns the real path of an open file. Only Linux knows it, so on other systems this resolves the path again. */
function openPathOf(file: FileHandle, path: string): Promise<string> {
  return readlink(`/proc/self/fd/${file.fd}`).catch(() => realpath(path));
}

function changed(path: string): PinnedFileError {
  return new PinnedFileError("changed", `${path} has changed since it was listed`);
}

/** Like `readPinnedFile`, but only reads the first bytes of a file, which can have any size. */
export function readPinnedStart(path: string, bytes: number): Promise<Buffer> {
  return withPinnedFile(path, (file) => readUpTo(file, bytes));
}

async function withPinnedFile<T>(
  path: string,
  task: (file: FileHandle, stats: Stats) => Promise<T>,
): Promise<T> {
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants;
  // Windows has neither flag, so check for a symlink first. The second flag is for pipes, which Windows doesn't have in
  // folders.
  if (O_NOFOLLOW === undefined && (await lstat(path)).isSymbolicLink()) throw isLink(path);
  const flags = O_RDONLY | (O_NOFOLLOW ?? 0) | (O_NONBLOCK ?? 0);
  const file = await open(path, flags).catch((error) => {
    throw errorCode(error) === "ELOOP" ? isLink(path) : error;
  });
  try {
    const stats = await file.stat();
    if (!stats.isFile()) {
      throw new PinnedFileError("no-file", `${path} is not a regular file`);
    }
    return await task(file, stats);
  } finally {
    await file.close();
  }
}

function isLink(path: string): PinnedFileError {
  return new PinnedFileError("link", `${path} is a link`);
}

/**
 * Reads until the limit or the end. Doesn't rely on the size, because a file may grow while it is read, and the
 * system's own files, such as those in `/proc`, report none.
 */
async function readUpTo(file: FileHandle, limit: number, size = 0): Promise<Buffer> {
  const chunks: Buffer[] = [];
  for (let left = limit; left > 0; ) {
    // Ask for one byte more than the file has. If the first read returns less than that, the file is complete.
    const length = Math.min(left, size > 0 ? size + 1 : CHUNK_BYTES);
    const { bytesRead, buffer } = await file.read(Buffer.allocUnsafe(length), 0, length, null);
    chunks.push(buffer.subarray(0, bytesRead));
    left -= bytesRead;
    if (bytesRead === 0 || (size > 0 && bytesRead < length)) break;
  }
  return Buffer.concat(chunks);
}
