/*
 * Answers requests to search a session's conversation and to read one of its messages. Both look
 * up the session first, then its conversation file, and leave the reading to the transcript
 * functions.
 */
import type { FocusSession } from "../../../common/records/focus-session.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { FocusContext } from "../context.js";
import { transcriptOf } from "../manager/conversations.js";
import {
  searchTranscriptFile,
  type TranscriptHit,
  type TranscriptMessage,
  transcriptEntryAt,
} from "./transcript.js";

export type TranscriptSearch =
  | { state: "no-conversation" }
  /** The conversation's file no longer exists, because the agent deletes old conversations. */
  | { state: "missing" }
  | { state: "ok"; results: TranscriptHit[] };

/**
 * Unlike focusSession, accepts a session without a working folder, because only the conversation
 * is needed here.
 */
async function sessionOf(ctx: FocusContext, sessionId: string): Promise<FocusSession> {
  const session = await (await ctx.getFocusStore()).get(sessionId);
  if (!session) throw new RpcError("NOT_FOUND", "Session not found");
  return session;
}

export async function searchTranscript(
  ctx: FocusContext,
  { sessionId, query, limit }: { sessionId: string; query: string; limit: number },
): Promise<TranscriptSearch> {
  const session = await sessionOf(ctx, sessionId);
  // Tells a session that has no conversation yet from one whose file is gone.
  if (!session.claudeSessionId) return { state: "no-conversation" };
  const path = await transcriptOf(session);
  return path
    ? { state: "ok", results: await searchTranscriptFile(path, query, limit) }
    : { state: "missing" };
}

/**
 * The index is the one that a search hit carries. Returns null if there is no file or no message
 * with that number.
 */
export async function transcriptEntry(
  ctx: FocusContext,
  { sessionId, index }: { sessionId: string; index: number },
): Promise<TranscriptMessage | null> {
  const path = await transcriptOf(await sessionOf(ctx, sessionId));
  return path ? transcriptEntryAt(path, index) : null;
}
