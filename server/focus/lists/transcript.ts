import { wordsOf } from "../../agents/conversation/entry.js";
import { lastEntries, piecesOf } from "../../agents/conversation/read-entries.js";

export interface TranscriptMessage {
  role: "user" | "assistant";
  /** Empty when the conversation doesn't say. */
  at: string;
  text: string;
}

export interface TranscriptHit extends Omit<TranscriptMessage, "text"> {
  /** The message's number in its conversation, from 0. */
  index: number;
  snippet: string;
}

const AROUND = 120;

/** The messages of a conversation in their order. A file that can't be read further ends the list. */
async function* messagesOf(path: string): AsyncGenerator<TranscriptMessage> {
  try {
    for await (const entries of piecesOf(path)) {
      for (const entry of entries) {
        const { speaker: role, at } = entry;
        if (role) yield { role, at, text: wordsOf(entry) };
      }
    }
  } catch {
    // What was read until then counts.
  }
}

export async function searchTranscriptFile(
  path: string,
  query: string,
  limit: number,
): Promise<TranscriptHit[]> {
  const hits: TranscriptHit[] = [];
  const wanted = query.toLowerCase();
  let index = 0;
  for await (const { role, at, text } of messagesOf(path)) {
    const found = text.toLowerCase().indexOf(wanted);
    if (found >= 0) hits.push({ index, role, at, snippet: snippetAt(text, found, found + query.length) });
    if (hits.length >= limit) break;
    index++;
  }
  return hits;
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

/** The folder in which the agent last worked, as far as it said so since a time. */
export async function lastTranscriptCwd(path: string, since = ""): Promise<string | null> {
  const entries = await lastEntries(path).catch(() => []);
  return entries.findLast(({ folder, at }) => folder && at >= since)?.folder ?? null;
}
