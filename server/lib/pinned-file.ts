import { constants } from "node:fs";
import { type FileHandle, lstat, open } from "node:fs/promises";

/** A link, a pipe, a folder or a device stands where a file was expected, or the file is too large. */
export class PinnedFileError extends Error {
  override name = "PinnedFileError";
}

const CHUNK_BYTES = 64 * 1024;

/**
 * Reads a file that lies among those of strangers: its name may be a link to anywhere, or a pipe that nobody ever
 * writes to. What is opened is looked at before it is read, so it can't be exchanged in between.
 */
export function readPinnedFile(path: string, maxBytes: number): Promise<Buffer> {
  return withPinnedFile(path, async (file) => {
    const { size } = await file.stat();
    const bytes = size > maxBytes ? null : await readUpTo(file, maxBytes + 1);
    if (!bytes || bytes.length > maxBytes)
      throw new PinnedFileError(`${path} is larger than ${maxBytes} bytes`);
    return bytes;
  });
}

/** The same for the first bytes of a file of any size. */
export function readPinnedStart(path: string, bytes: number): Promise<Buffer> {
  return withPinnedFile(path, (file) => readUpTo(file, bytes));
}

async function withPinnedFile<T>(path: string, task: (file: FileHandle) => Promise<T>): Promise<T> {
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants;
  // Windows knows neither flag, and has no such pipes.
  if (O_NOFOLLOW === undefined && (await lstat(path)).isSymbolicLink()) throw notAFile(path);
  const file = await open(path, O_RDONLY | (O_NOFOLLOW ?? 0) | (O_NONBLOCK ?? 0));
  try {
    if (!(await file.stat()).isFile()) throw notAFile(path);
    return await task(file);
  } finally {
    await file.close();
  }
}

function notAFile(path: string): PinnedFileError {
  return new PinnedFileError(`${path} is not a regular file`);
}

/** A file may grow while it is read, and one of the system's own has no size. */
async function readUpTo(file: FileHandle, limit: number): Promise<Buffer> {
  const chunks: Buffer[] = [];
  for (let left = limit; left > 0; ) {
    const length = Math.min(left, CHUNK_BYTES);
    const { bytesRead, buffer } = await file.read(Buffer.allocUnsafe(length), 0, length, null);
    if (bytesRead === 0) break;
    chunks.push(buffer.subarray(0, bytesRead));
    left -= bytesRead;
  }
  return Buffer.concat(chunks);
}
