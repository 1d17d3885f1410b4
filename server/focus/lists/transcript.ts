import { createReadStream } from "node:fs";
import { open } from "node:fs/promises";
import { isObject, parseJson } from "../../../common/json.js";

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

const PIECE_BYTES = 512 * 1024;
const AROUND = 120;
const TAIL_BYTES = 262_144;

/** The messages of a conversation in their order. A file that can't be read further ends the list. */
async function* messagesOf(path: string): AsyncGenerator<TranscriptMessage> {
  let rest = "";
  try {
    for await (const piece of createReadStream(path, { encoding: "utf8", highWaterMark: PIECE_BYTES })) {
      const lines = `${rest}${piece}`.split("\n");
      rest = lines.pop() ?? "";
      for (const line of lines) {
        const message = messageIn(line);
        if (message) yield message;
      }
    }
  } catch {
    return;
  }
  const message = messageIn(rest);
  if (message) yield message;
}

function messageIn(line: string): TranscriptMessage | null {
  if (!line.includes('"user"') && !line.includes('"assistant"')) return null;
  const entry = parseJson(line);
  if (!isObject(entry)) return null;
  const { type: role, timestamp, message } = entry;
  if (role !== "user" && role !== "assistant") return null;
  const content = isObject(message) ? message.content : null;
  return { role, at: typeof timestamp === "string" ? timestamp : "", text: textOf(content) };
}

function textOf(content: unknown): string {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return "";
  return content
    .filter(isObject)
    .flatMap(({ type, text }) => (type === "text" && typeof text === "string" ? [text] : []))
    .join("\n");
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

/** The folder in which the agent last worked. */
export async function lastTranscriptCwd(path: string): Promise<string | null> {
  const text = await tailOf(path).catch(() => "");
  for (const line of text.split("\n").reverse()) {
    if (!line.includes('"cwd"')) continue;
    const entry = parseJson(line);
    if (isObject(entry) && typeof entry.cwd === "string" && entry.cwd) return entry.cwd;
  }
  return null;
}

async function tailOf(path: string): Promise<string> {
  const file = await open(path, "r");
  try {
    const { size } = await file.stat();
    const length = Math.min(size, TAIL_BYTES);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length);
    return buffer.toString("utf8", 0, bytesRead);
  } finally {
    await file.close();
  }
}
