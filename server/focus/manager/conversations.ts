import type { FocusSession } from "../../../common/records/focus-session.js";
import { conversationsAfterClear, findTranscriptById } from "../../agents/agent/transcripts.js";
import type { FocusSessionStore } from "../store/focus-session-store.js";

/** Whether the agent still has the session's own conversation. Another one of the same folder is no substitute. */
export async function canResume({ runtime, claudeSessionId }: FocusSession): Promise<boolean> {
  return runtime === "claude" && (await findTranscriptById(claudeSessionId)) !== null;
}

/**
 * Finds the conversation in which a session's agent has gone on after /clear, and makes it the session's. Null when
 * there is none, or several that nobody else leads.
 */
export async function followClear(
  store: Pick<FocusSessionStore, "list" | "setClaudeSessionId">,
  sessionId: string,
): Promise<string | null> {
  const sessions = await store.list();
  const session = sessions.find(({ id }) => id === sessionId);
  const transcript = await findTranscriptById(session?.claudeSessionId);
  if (!transcript) return null;
  const named = new Set(
    sessions.flatMap(({ claudeSessionId, children }) => [
      claudeSessionId,
      ...children.map((child) => child.claudeSessionId),
    ]),
  );
  const [next, ...others] = (await conversationsAfterClear(transcript)).filter((id) => !named.has(id));
  if (!next || others.length > 0) return null;
  await store.setClaudeSessionId(sessionId, next);
  return next;
}
