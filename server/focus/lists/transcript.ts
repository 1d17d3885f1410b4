import { type FileHandle, open } from "node:fs/promises";
import { wordsOf } from "../../agents/conversation/entry.js";
import { entriesFrom, lastEntries, piecesOf } from "../../agents/conversation/read-entries.js";
import { isMissing } from "../../lib/file-error.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";

export interface TranscriptMessage {
  role: "user" | "assistant";
  /** When the message was written. Empty if unknown. */
  at: string;
  text: string;
}

export interface TranscriptHit extends Omit<TranscriptMessage, "text"> {
  /** The message's number in its conversation, starting at 0. */
  index: number;
  snippet: string;
}

const AROUND = 120;

/** Returns the messages of a conversation in order. Returns none if the file no longer exists. */
async function* messagesOf(path: string): AsyncGenerator<TranscriptMessage> {
  try {
    for await (const entries of piecesOf(path)) {
      for (const entry of entries) {
        const { speaker: role, at } = entry;
        if (role) yield { role, at, text: wordsOf(entry) };
      }
    }
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
}

interface Search {
  /** How far the file has been read, in bytes and in messages. */
  offset: number;
  index: number;
  /** The latest hits so far. */
  hits: TranscriptHit[];
}

/** The latest searches. The page repeats an open search every few seconds, and then only new messages are read. */
const searches = new Map<string, Search>();
const MAX_SEARCHES = 20;
const queue = new KeyedQueue();

/** Returns the latest messages that contain the query, newest first. */
export function searchTranscriptFile(path: string, query: string, limit: number): Promise<TranscriptHit[]> {
  const key = [path, limit, query].join("\0");
  return queue.run(key, async () => {
    const file = await open(path, "r").catch((error: unknown) => {
      if (isMissing(error)) return null;
      throw error;
    });
    if (!file) return [];
    try {
      const last = searches.get(key);
      const isCut = last && (await file.stat()).size < last.offset;
      const search = last && !isCut ? last : { offset: 0, index: 0, hits: [] };
      searches.delete(key);
      searches.set(key, search);
      if (searches.size > MAX_SEARCHES) searches.delete([...searches.keys()][0] ?? "");
      await continueSearch(file, search, query, limit);
      return search.hits.toReversed();
    } finally {
      await file.close();
    }
  });
}

async function continueSearch(file: FileHandle, search: Search, query: string, limit: number): Promise<void> {
  const wanted = query.toLowerCase();
  for (;;) {
    const read = await entriesFrom(file, search.offset);
    if (read.next === search.offset) return;
    search.offset = read.next;
    for (const entry of read.entries) {
      const { speaker: role, at } = entry;
      if (!role) continue;
      const text = wordsOf(entry);
      const found = text.toLowerCase().indexOf(wanted);
      const index = search.index++;
      if (found < 0) continue;
      search.hits.push({ index, role, at, snippet: snippetAt(text, found, found + query.length) });
      if (search.hits.length > limit) search.hits.shift();
    }
  }
}

function snippetAt(text: string, start: number, end: number): string {
  const from = Math.max(0, start - AROUND);
  const to = Math.min(text.length, end + AROUND);
  return `${from > 0 ? "…" : ""}${text.slice(from, to)}${to < text.length ? "…" : ""}`;
}

export async function transcriptEntryAt(path: string, index: number): Promise<TranscriptMessage | null> {
  let at = 0;
  for await (const message of messagesOf(path)) if (at++ === index) return message;
  return null;
}

/**
 * Returns the folder in which the agent worked last, according to its conversation. Ignores entries before `since`.
 * Null if there is none.
 */
export async function lastTranscriptCwd(path: string, since = ""): Promise<string | null> {
  const entries = await lastEntries(path).catch(() => []);
  return entries.findLast(({ folder, at }) => folder && at >= since)?.folder ?? null;
}
