import type { FocusSession } from "../../../common/records/focus-session.js";
import { findTranscriptById } from "../../agents/agent/transcripts.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { FocusContext } from "../context.js";
import {
  searchTranscriptFile,
  type TranscriptHit,
  type TranscriptMessage,
  transcriptEntryAt,
} from "./transcript.js";

export type TranscriptSearch =
  | { state: "no-conversation" }
  /** The agent has deleted it, as it does with old ones. */
  | { state: "missing" }
  | { state: "ok"; results: TranscriptHit[] };

async function sessionOf(ctx: FocusContext, sessionId: string): Promise<FocusSession> {
  const session = await (await ctx.getFocusStore()).get(sessionId);
  if (!session) throw new RpcError("NOT_FOUND", "Session not found");
  return session;
}

export async function searchTranscript(
  ctx: FocusContext,
  { sessionId, query, limit }: { sessionId: string; query: string; limit: number },
): Promise<TranscriptSearch> {
  const { claudeSessionId } = await sessionOf(ctx, sessionId);
  if (!claudeSessionId) return { state: "no-conversation" };
  const path = await findTranscriptById(claudeSessionId);
  return path
    ? { state: "ok", results: await searchTranscriptFile(path, query, limit) }
    : { state: "missing" };
}

export async function transcriptEntry(
  ctx: FocusContext,
  { sessionId, index }: { sessionId: string; index: number },
): Promise<TranscriptMessage | null> {
  const { claudeSessionId } = await sessionOf(ctx, sessionId);
  const path = await findTranscriptById(claudeSessionId);
  return path ? transcriptEntryAt(path, index) : null;
}
