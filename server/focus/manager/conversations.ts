import type { FocusSession } from "../../../common/records/focus-session.js";
import type { ConversationEntry } from "../../agents/conversation/entry.js";
import { findTranscriptById } from "../../agents/conversation/find-conversation.js";
import { firstEntries } from "../../agents/conversation/read-entries.js";
import { successorsOf } from "../../agents/conversation/successor.js";
import { firstUserPrompt } from "../snapshots/prompt-summary.js";
import type { FocusSessionStore } from "../store/focus-session-store.js";

type ConversationIds = Pick<FocusSession, "claudeSessionId" | "earlierConversations">;

/** Returns the ids of the session's conversations, latest first. */
function conversationsOf({ claudeSessionId, earlierConversations }: ConversationIds): string[] {
  return [claudeSessionId, ...earlierConversations].filter((id) => id !== undefined);
}

/**
 * Returns the file of the session's latest conversation that still exists. Null if there is none. Never uses other
 * conversations of the same folder.
 */
export async function transcriptOf(session: ConversationIds): Promise<string | null> {
  for (const id of conversationsOf(session)) {
    const file = await findTranscriptById(id);
    if (file) return file;
  }
  return null;
}

export async function canResume(session: FocusSession): Promise<boolean> {
  return session.runtime === "claude" && (await transcriptOf(session)) !== null;
}

/**
 * If a conversation has no messages, removes it from the session. Such a conversation has no file, so the session would
 * seem to have lost it.
 */
export async function forgetEmptyConversation(
  store: Pick<FocusSessionStore, "mutate">,
  sessionId: string,
  conversation: string | undefined,
): Promise<void> {
  if (conversation === undefined || (await findTranscriptById(conversation))) return;
  await store.mutate(sessionId, (session) => {
    if (session.claudeSessionId === conversation)
      session.claudeSessionId = session.earlierConversations.shift();
  });
}

/** An earlier conversation that the user can choose from a menu. */
export interface FocusConversation {
  id: string;
  /** The user's first prompt; null if unknown. */
  prompt: string | null;
  /** The start time in ISO format; empty if unknown. */
  startedAt: string;
}

/**
 * Lists the conversations that a session can continue, latest first. Those that only contain the setup commands are
 * left out, unless there is no other.
 */
export async function resumableConversations(session: FocusSession): Promise<FocusConversation[]> {
  if (session.runtime !== "claude") return [];
  const found = await Promise.all(
    conversationsOf(session).map(async (id) => {
      const file = await findTranscriptById(id);
      const entries: ConversationEntry[] = file ? await firstEntries(file).catch(() => []) : [];
      const prompt = firstUserPrompt(entries);
      const hasWords = prompt !== null || entries.some(({ speaker }) => speaker === "assistant");
      const startedAt = entries.find(({ at }) => at)?.at ?? "";
      return file ? [{ id, prompt, startedAt, hasWords }] : [];
    }),
  );
  const all = found.flat();
  const spoken = all.filter(({ hasWords }) => hasWords);
  return (spoken.length > 0 ? spoken : all.slice(0, 1)).map(({ hasWords: _, ...shown }) => shown);
}

/**
 * Finds the conversation that the agent has switched to, for example with /clear, and makes it the session's own. Null
 * if there is none, or if several are possible.
 */
export async function followConversation(
  store: Pick<FocusSessionStore, "list" | "setClaudeSessionId">,
  sessionId: string,
  options?: { orCleared: boolean },
): Promise<string | null> {
  const sessions = await store.list();
  const session = sessions.find(({ id }) => id === sessionId);
  const transcript = await findTranscriptById(session?.claudeSessionId);
  if (!transcript) return null;
  const led = new Set(
    sessions.flatMap((one) => [
      ...conversationsOf(one),
      ...one.children.map((child) => child.claudeSessionId),
    ]),
  );
  const [next, ...others] = (await successorsOf(transcript, options)).filter((id) => !led.has(id));
  if (!next || others.length > 0) return null;
  await store.setClaudeSessionId(sessionId, next);
  return next;
}
