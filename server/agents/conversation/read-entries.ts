import { createReadStream } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";
import { type ConversationEntry, parseEntries } from "./entry.js";
import { readWholeLines } from "./whole-lines.js";

const PIECE_BYTES = 512 * 1024;
const HEAD_BYTES = 65_536;
const TAIL_BYTES = 262_144;

/**
 * Returns all entries of a conversation in pieces, so that other work can run in between. The file can have hundreds of
 * megabytes.
 */
export async function* piecesOf(path: string): AsyncGenerator<ConversationEntry[]> {
  let rest = "";
  for await (const piece of createReadStream(path, { encoding: "utf8", highWaterMark: PIECE_BYTES })) {
    const end = piece.lastIndexOf("\n");
    if (end >= 0) yield parseEntries(rest + piece.slice(0, end));
    rest = end >= 0 ? piece.slice(end + 1) : rest + piece;
  }
  yield parseEntries(rest);
}

/** Return the entries at the start of a conversation, and at its end. */
export const firstEntries = (path: string) => entriesOfPart(path, () => 0, HEAD_BYTES);
export const lastEntries = (path: string) => entriesOfPart(path, (size) => size - TAIL_BYTES, TAIL_BYTES);

async function entriesOfPart(
  path: string,
  begin: (size: number) => number,
  length: number,
): Promise<ConversationEntry[]> {
  const file = await open(path, "r");
  try {
    const from = Math.max(0, begin((await file.stat()).size));
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, from);
    return parseEntries(buffer.toString("utf8", 0, bytesRead));
  } finally {
    await file.close();
  }
}

export interface NewEntries {
  entries: readonly ConversationEntry[];
  /** The position to continue from. It doesn't change if no further line is complete. */
  next: number;
  /** Whether the file was shortened or replaced. If so, `entries` are the first ones in the file. */
  isReset: boolean;
}

/**
 * The entries that were last added, by file and position. Several readers follow the same conversation, each from its
 * own position, and this way each line is parsed only once.
 */
const newest = new Map<string, NewEntries>();
const MAX_KEPT = 64;
const MAX_KEPT_BYTES = 65_536;

/** Returns the entries after a position in the file, from about as many bytes as requested. */
export async function entriesFrom(
  file: FileHandle,
  offset: number,
  bytes = PIECE_BYTES,
): Promise<NewEntries> {
  const { size, dev, ino } = await file.stat();
  const isReset = size < offset;
  if (isReset) newest.clear();
  const from = isReset ? 0 : offset;
  const key = [dev, ino, from].join(" ");
  const known = newest.get(key);
  if (known) return known;
  const lines = await readWholeLines(file, from, size, bytes);
  if (!lines) return { entries: [], next: from, isReset };
  const read = { entries: parseEntries(lines.text), next: lines.next, isReset };
  // Only keep what was added last, because other readers will ask for it, too. Nobody else needs what a reader gets
  // from the start of the file.
  if (from > 0 && lines.next - from <= MAX_KEPT_BYTES) {
    newest.set(key, read);
    if (newest.size > MAX_KEPT) newest.delete([...newest.keys()][0] ?? "");
  }
  return read;
}
