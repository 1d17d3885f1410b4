import { open } from "node:fs/promises";
import { readWholeLines } from "../../agents/agent/whole-lines.js";

/** What one answer carries at most, unless a single line is longer: conversations reach 60 MB. */
const MAX_BYTES = 1024 * 1024;

export interface TranscriptTail {
  lines: string[];
  /** Where to ask on from. */
  offset: number;
  /** The file is shorter than it was, so the lines begin anew. */
  reset: boolean;
}

/** The complete lines that came to a conversation's file since the last time. */
export async function readTranscriptTail(path: string, offset: number): Promise<TranscriptTail> {
  const unread = { lines: [], offset, reset: false };
  const file = await open(path, "r").catch(() => null);
  if (!file) return unread;
  try {
    const { size } = await file.stat();
    const reset = size < offset;
    const from = reset ? 0 : offset;
    const found = await readWholeLines(file, from, size, MAX_BYTES);
    if (!found) return { lines: [], offset: from, reset };
    return { lines: found.text.split("\n").filter(Boolean), offset: found.next, reset };
  } catch {
    return unread;
  } finally {
    await file.close();
  }
}
