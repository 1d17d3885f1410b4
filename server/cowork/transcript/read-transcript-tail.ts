import { open } from "node:fs/promises";
import type { ConversationEntry } from "../../agents/conversation/entry.js";
import { entriesFrom } from "../../agents/conversation/read-entries.js";
import { isMissing } from "../../lib/file-error.js";

/** The maximum for one response, unless a single line is longer. Conversations can have 60 MB. */
const MAX_BYTES = 1024 * 1024;

export interface TranscriptTail {
  entries: readonly ConversationEntry[];
  /** Where the next request should continue. */
  offset: number;
  /** Whether the file has become shorter. The entries then start from the beginning of the file. */
  reset: boolean;
}

/**
 * Returns what was added to a conversation's file after `offset`. If that is a lot, returns only the beginning. Empty
 * if the file no longer exists.
 */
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
