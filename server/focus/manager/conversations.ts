import type { FocusSession } from "../../../common/records/focus-session.js";
import type { ConversationEntry } from "../../agents/conversation/entry.js";
import { findTranscriptById } from "../../agents/conversation/find-conversation.js";
import { firstEntries } from "../../agents/conversation/read-entries.js";
import { successorsOf } from "../../agents/conversation/successor.js";
import { firstUserPrompt } from "../snapshots/prompt-summary.js";
import type { FocusSessionStore } from "../store/focus-session-store.js";

type Led = Pick<FocusSession, "claudeSessionId" | "earlierConversations">;

/** The conversations that a session's agents have led, the last one first. */
function conversationsOf({ claudeSessionId, earlierConversations }: Led): string[] {
  return [claudeSessionId, ...earlierConversations].filter((id) => id !== undefined);
}

/** The file of the last conversation that there still is. Another one of the same folder is no substitute. */
export async function transcriptOf(session: Led): Promise<string | null> {
  for (const id of conversationsOf(session)) {
    const file = await findTranscriptById(id);
    if (file) return file;
  }
  return null;
}

export async function canResume(session: FocusSession): Promise<boolean> {
  return session.runtime === "claude" && (await transcriptOf(session)) !== null;
}

/** One in which nothing was ever said has no file. Without this, the session would seem to have lost something. */
export async function forgetUnspoken(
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

/** An earlier conversation, as a menu offers it. */
export interface FocusConversation {
  id: string;
  /** What the user asked for first; null when that isn't known. */
  prompt: string | null;
  /** When it began, as an ISO time; empty when that isn't known. */
  startedAt: string;
}

/**
 * What a session can go on with, the last one first. One in which nothing was said but the commands that set it up
 * counts only when there is no other.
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
 * Finds the conversation in which a session's agent has gone on, as after /clear, and makes it the session's. Null when
 * there is none, or several that nobody else leads.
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
