import { open } from "node:fs/promises";
import type { ConversationEntry } from "../../agents/conversation/entry.js";
import { entriesFrom } from "../../agents/conversation/read-entries.js";
import { isMissing } from "../../lib/file-error.js";

/** What one answer carries at most, unless a single line is longer: conversations reach 60 MB. */
const MAX_BYTES = 1024 * 1024;

export interface TranscriptTail {
  entries: readonly ConversationEntry[];
  /** Where to ask on from. */
  offset: number;
  /** The file is shorter than it was, so the entries begin anew. */
  reset: boolean;
}

/** What came to a conversation's file since the last time. Nothing once the file is gone. */
export async function readTranscriptTail(path: string, offset: number): Promise<TranscriptTail> {
  const file = await open(path, "r").catch((error: unknown) => {
    if (isMissing(error)) return null;
    throw error;
  });
  if (!file) return { entries: [], offset, reset: false };
  try {
    const { entries, next, isReset } = await entriesFrom(file, offset, MAX_BYTES);
    return { entries, offset: next, reset: isReset };
  } finally {
    await file.close();
  }
}
