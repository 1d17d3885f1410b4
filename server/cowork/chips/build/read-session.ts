import { piecesOf } from "../../../agents/conversation/read-entries.js";
import { turnsOf } from "../../transcript/parse-transcript.js";
import { renderTurn, SessionDigest } from "./session-digest.js";

const SESSION_MAX_BYTES = 400_000;

/** Returns a conversation as Markdown. If the conversation is too long, leaves out its middle. */
export async function readSessionText(transcript: string): Promise<string> {
  const digest = new SessionDigest(SESSION_MAX_BYTES);
  for await (const entries of piecesOf(transcript))
    for (const turn of turnsOf(entries, 0)) digest.add(renderTurn(turn));
  return digest.text();
}
