import type { FileHandle } from "node:fs/promises";

const LINE_FEED = 0x0a;

export interface WholeLines {
  /** The lines, without the last line feed. */
  text: string;
  /**
   * The position after these lines, in bytes of the file. Don't calculate it from the text, because that has another
   * length if the file is damaged.
   */
  next: number;
}

/**
 * Returns the complete lines after a position in a growing file: about as many bytes as requested, but at least one
 * line, however long it is. Null if no line is complete.
 */
export async function readWholeLines(
  file: FileHandle,
  from: number,
  size: number,
  bytes: number,
): Promise<WholeLines | null> {
  for (let room = bytes; from < size; room *= 2) {
    const length = Math.min(room, size - from);
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, from);
    const end = buffer.subarray(0, bytesRead).lastIndexOf(LINE_FEED);
    if (end >= 0) return { text: buffer.toString("utf8", 0, end), next: from + end + 1 };
    if (bytesRead < length || from + length >= size) return null;
  }
  return null;
}
