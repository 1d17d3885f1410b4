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
  return withPinnedFile(path, async (file, size) => {
    const bytes = size > maxBytes ? null : await readUpTo(file, maxBytes + 1, size);
    if (!bytes || bytes.length > maxBytes)
      throw new PinnedFileError(`${path} is larger than ${maxBytes} bytes`);
    return bytes;
  });
}

/** The same for the first bytes of a file of any size. */
export function readPinnedStart(path: string, bytes: number): Promise<Buffer> {
  return withPinnedFile(path, (file) => readUpTo(file, bytes));
}

async function withPinnedFile<T>(
  path: string,
  task: (file: FileHandle, size: number) => Promise<T>,
): Promise<T> {
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants;
  // Windows knows neither flag, and has no such pipes.
  if (O_NOFOLLOW === undefined && (await lstat(path)).isSymbolicLink()) throw notAFile(path);
  const file = await open(path, O_RDONLY | (O_NOFOLLOW ?? 0) | (O_NONBLOCK ?? 0));
  try {
    const stats = await file.stat();
    if (!stats.isFile()) throw notAFile(path);
    return await task(file, stats.size);
  } finally {
    await file.close();
  }
}

function notAFile(path: string): PinnedFileError {
  return new PinnedFileError(`${path} is not a regular file`);
}

/** A file may grow while it is read, and one of the system's own has no size. */
async function readUpTo(file: FileHandle, limit: number, size = 0): Promise<Buffer> {
  const chunks: Buffer[] = [];
  for (let left = limit; left > 0; ) {
    // Asked for one byte too many, a file of known size shows with its first answer that this is all.
    const length = Math.min(left, size > 0 ? size + 1 : CHUNK_BYTES);
    const { bytesRead, buffer } = await file.read(Buffer.allocUnsafe(length), 0, length, null);
    chunks.push(buffer.subarray(0, bytesRead));
    left -= bytesRead;
    if (bytesRead === 0 || (size > 0 && bytesRead < length)) break;
  }
  return Buffer.concat(chunks);
}
