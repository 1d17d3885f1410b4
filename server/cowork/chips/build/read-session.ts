import { type FileHandle, open } from "node:fs/promises";
import { readWholeLines } from "../../../agents/agent/whole-lines.js";
import { parseTranscriptLines } from "../../transcript/parse-transcript.js";
import { renderTurn, SessionDigest } from "./session-digest.js";

const SESSION_MAX_BYTES = 400_000;
/** Read at once: long enough to be quick, and short enough for terminals not to notice. */
const PIECE_BYTES = 1024 * 1024;

/** A conversation as Markdown, without its middle when it is long. */
export async function readSessionText(transcript: string): Promise<string> {
  const digest = new SessionDigest(SESSION_MAX_BYTES);
  const file = await open(transcript, "r");
  try {
    const { size } = await file.stat();
    for (let at = 0; at < size; ) {
      const piece = (await readWholeLines(file, at, size, PIECE_BYTES)) ?? (await readRest(file, at, size));
      for (const turn of parseTranscriptLines(piece.text.split("\n"), at)) digest.add(renderTurn(turn));
      at = piece.next;
    }
  } finally {
    await file.close();
  }
  return digest.text();
}

/** The last line may have no end: the agent is writing it, or never will. */
async function readRest(file: FileHandle, from: number, size: number) {
  const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(size - from), 0, size - from, from);
  return { text: buffer.toString("utf8", 0, bytesRead), next: size };
}
