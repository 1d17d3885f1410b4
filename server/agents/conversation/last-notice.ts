import type { SessionRecord } from "../../../common/records/session.js";
import { type ConversationEntry, toolCalls, wordsOf } from "./entry.js";
import { findInWorkspace, findTranscriptById } from "./find-conversation.js";
import { lastEntries } from "./read-entries.js";

const MAX_CHARACTERS = 300;

type ConversationRecord = Pick<SessionRecord, "claudeSessionId" | "workspacePath">;

/**
 * Returns the notice that Claude's program itself wrote at the end of a session's conversation, such as that a limit is
 * reached. Null if the conversation ends with anything else, or can't be read.
 */
export async function lastNotice(session: ConversationRecord): Promise<string | null> {
  const last = await lastSaid(session);
  if (last?.speaker !== "assistant" || !last.use || last.use.model !== null) return null;
  return wordsOf(last).replace(/\s+/g, " ").trim().slice(0, MAX_CHARACTERS) || null;
}

/** Checks whether a conversation ends with text from the model, and not with a tool call or an interruption. */
export async function endsWithAnswer(session: ConversationRecord): Promise<boolean> {
  const last = await lastSaid(session);
  const isModel = last?.speaker === "assistant" && last.use !== null && last.use.model !== null;
  return isModel && toolCalls(last).length === 0 && wordsOf(last).trim() !== "";
}

async function lastSaid({
  claudeSessionId,
  workspacePath,
}: ConversationRecord): Promise<ConversationEntry | null> {
  try {
    const path =
      (await findInWorkspace(workspacePath, claudeSessionId)) ?? (await findTranscriptById(claudeSessionId));
    const entries = path ? await lastEntries(path) : [];
    return entries.findLast(({ speaker, isSidechain, isMeta }) => speaker && !isSidechain && !isMeta) ?? null;
  } catch {
    return null;
  }
}
