import { constants, type Stats } from "node:fs";
import { type FileHandle, open, stat } from "node:fs/promises";

export const MAX_FILE_BYTES = 8 * 1024 * 1024;
const CHUNK_BYTES = 64 * 1024;

export class NotRegularFileError extends Error {
  override name = "NotRegularFileError";

  constructor() {
    super("not a regular file, so it was not read");
  }
}

/**
 * Opens a file in an unknown folder. Reading a named pipe there would never end, and four of them would block all file
 * access of this process. So this opens the file without blocking, and checks it before anything is read.
 */
export async function openRegularFile(path: string): Promise<{ file: FileHandle; stats: Stats }> {
  assertRegular(await stat(path));
  // Windows has neither this flag nor such pipes.
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    const stats = await file.stat();
    assertRegular(stats);
    return { file, stats };
  } catch (error) {
    await file.close();
    throw error;
  }
}

export async function readRegularFile(path: string): Promise<Buffer> {
  const { file, stats } = await openRegularFile(path);
  try {
    if (stats.size > MAX_FILE_BYTES) throw tooLarge(stats);
    return await readChunks(file, stats);
  } finally {
    await file.close();
  }
}

async function readChunks(file: FileHandle, stats: Stats): Promise<Buffer> {
  const chunks: Buffer[] = [];
  for (let total = 0; ; ) {
    const { bytesRead, buffer } = await file.read(Buffer.allocUnsafe(CHUNK_BYTES), 0, CHUNK_BYTES, null);
    if (bytesRead === 0) return Buffer.concat(chunks);
    total += bytesRead;
    if (total > MAX_FILE_BYTES) throw tooLarge(stats);
    chunks.push(buffer.subarray(0, bytesRead));
  }
}

function assertRegular(stats: Stats): void {
  if (!stats.isFile()) throw new NotRegularFileError();
}

function tooLarge(stats: Stats): Error {
  return new Error(`over 8 MB, so it was not read (${sizeAndChange(stats)})`);
}

export function sizeAndChange(stats: Stats): string {
  return `${stats.size} bytes, changed ${stats.ctime.toISOString()}`;
}

/** Whether a path exists but isn't a file. It may be a pipe, a device, a socket or a folder. */
export async function isIrregular(path: string): Promise<boolean> {
  const stats = await stat(path).catch(() => null);
  return stats !== null && !stats.isFile();
}

export async function isRegular(path: string): Promise<boolean> {
  return (await stat(path).catch(() => null))?.isFile() ?? false;
}
