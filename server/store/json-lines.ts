import { type FileHandle, open } from "node:fs/promises";
import { dirname } from "node:path";
import { parseJson } from "../../common/json.js";
import { isMissing } from "../lib/file-error.js";
import { type HeldLock, STATE_FILE_LOCK, withFileLock } from "../lib/file-lock.js";
import { ensureDir } from "./json-file.js";

/*
 * Files with one JSON value per line, to which several processes append. Readers skip a line that a killed process left
 * incomplete.
 */

export async function withJsonLinesLock<T>(path: string, task: (lock: HeldLock) => Promise<T>): Promise<T> {
  await ensureDir(dirname(path));
  return withFileLock(path, STATE_FILE_LOCK, task);
}

export async function appendJsonLines(path: string, values: readonly unknown[]): Promise<void> {
  if (values.length === 0) return;
  const text = values.map((value) => `${JSON.stringify(value)}\n`).join("");
  await withJsonLinesLock(path, async () => {
    const file = await open(path, "a+", 0o600);
    try {
      // If a killed process left an incomplete line, the new text must not become a part of it.
      await file.appendFile((await endsWithLine(file)) ? text : `\n${text}`);
    } finally {
      await file.close();
    }
  });
}

async function endsWithLine(file: FileHandle): Promise<boolean> {
  const { size } = await file.stat();
  if (size === 0) return true;
  const { buffer } = await file.read({ buffer: Buffer.alloc(1), position: size - 1 });
  return buffer.toString() === "\n";
}

const PIECE_BYTES = 1024 * 1024;

export interface FoundLine {
  value: unknown;
  /** The line's position in the file, including its line break. */
  start: number;
  end: number;
}

/**
 * Passes each complete line that can be parsed to `take`, within a part of the file. Reads the file in pieces, because
 * reading a long file at once would block the server. Returns where the last complete line ends. A missing file counts
 * as empty.
 */
export async function readJsonLines(
  path: string,
  take: (line: FoundLine) => void,
  { start = 0, end = Number.POSITIVE_INFINITY }: { start?: number; end?: number } = {},
): Promise<number> {
  let file: FileHandle;
  try {
    file = await open(path, "r");
  } catch (error) {
    if (isMissing(error)) return 0;
    throw error;
  }
  try {
    let rest = Buffer.alloc(0);
    let at = start;
    for (let position = start; position < end; ) {
      const length = Math.min(PIECE_BYTES, end - position);
      const { bytesRead, buffer } = await file.read(Buffer.alloc(length), 0, length, position);
      if (bytesRead === 0) break;
      position += bytesRead;
      rest = Buffer.concat([rest, buffer.subarray(0, bytesRead)]);
      let from = 0;
      for (let to = rest.indexOf(10, from); to >= 0; to = rest.indexOf(10, from)) {
        const value = parseJson(rest.toString("utf8", from, to));
        const next = at + to + 1 - from;
        if (value !== undefined) take({ value, start: at, end: next });
        at = next;
        from = to + 1;
      }
      rest = rest.subarray(from);
    }
    return at;
  } finally {
    await file.close();
  }
}
