import type { Stats } from "node:fs";
import { lstat, open, readlink } from "node:fs/promises";

const PIECE_BYTES = 256 * 1024;

/** Whether two files have the same content, or two symlinks the same target. */
export async function isSameFile(a: string, b: string): Promise<boolean> {
  try {
    const [one, other] = await Promise.all([lstat(a), lstat(b)]);
    if (one.isSymbolicLink() && other.isSymbolicLink()) return (await readlink(a)) === (await readlink(b));
    return one.isFile() && other.isFile() && (await haveSameBytes(a, b, one, other));
  } catch {
    return false;
  }
}

async function haveSameBytes(a: string, b: string, one: Stats, other: Stats): Promise<boolean> {
  if (one.size !== other.size) return false;
  const [left, right] = [Buffer.alloc(PIECE_BYTES), Buffer.alloc(PIECE_BYTES)];
  const files = [await open(a), await open(b)] as const;
  try {
    for (let at = 0; at < one.size; at += PIECE_BYTES) {
      const read = await Promise.all([
        files[0].read(left, 0, PIECE_BYTES, at),
        files[1].read(right, 0, PIECE_BYTES, at),
      ]);
      // Compare the whole buffers, even if the last chunk is shorter. They then still end with a part of the previous
      // chunk, which was equal.
      if (read[0].bytesRead !== read[1].bytesRead || !left.equals(right)) return false;
    }
    return true;
  } finally {
    await Promise.all(files.map((file) => file.close()));
  }
}
