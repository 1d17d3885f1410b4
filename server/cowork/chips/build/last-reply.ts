import { type FileHandle, open } from "node:fs/promises";
import { parseEntries } from "../../../agents/conversation/entry.js";
import { turnsOf } from "../../transcript/parse-transcript.js";
import { cutToBytes } from "./cut-bytes.js";

const REPLY_MAX_BYTES = 20 * 1024;
const PIECE_BYTES = 1024 * 1024;
const LINE_FEED = 0x0a;

/**
 * Returns the agent's last message, or an empty text if there is none. Reads the transcript from its end, because it
 * can be long.
 */
export async function lastAgentReply(transcript: string | null): Promise<string> {
  const file = transcript && (await open(transcript, "r").catch(() => null));
  if (!file) return "";
  try {
    return cutToBytes(await findReply(file), REPLY_MAX_BYTES);
  } finally {
    await file.close();
  }
}

async function findReply(file: FileHandle): Promise<string> {
  let end = (await file.stat()).size;
  for (let room = PIECE_BYTES; end > 0; ) {
    const start = Math.max(0, end - room);
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(end - start), 0, end - start, start);
    const bytes = buffer.subarray(0, bytesRead);
    // Begin after the first line break, because a piece usually starts in the middle of a line. That line is read with
    // the piece before it.
    const first = start === 0 ? 0 : bytes.indexOf(LINE_FEED) + 1;
    if (start > 0 && (first === 0 || first === bytes.length)) {
      room *= 2;
      continue;
    }
    const turns = turnsOf(parseEntries(bytes.toString("utf8", first)), start);
    for (const { role, blocks } of turns.reverse()) {
      const texts = blocks.flatMap((block) => (block.kind === "text" ? [block.text] : []));
      const reply = role === "assistant" ? texts.join("\n\n").trim() : "";
      if (reply) return reply;
    }
    end = start + first;
    if (start === 0) break;
    room = PIECE_BYTES;
  }
  return "";
}
