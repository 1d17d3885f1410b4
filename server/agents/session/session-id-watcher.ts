/*
 * Waits in the background until an agent has stored its conversation, so that the card's session
 * record gets the agent's own id. Each watch puts a symbol into a shared map and goes on only
 * while that symbol is still there, so a restart or a stop takes effect at the loop's next check.
 */
import { wait } from "../../lib/wait.js";
import type { SessionManager } from "../../store/sessions/session-manager.js";
import { claudeSessionIdOf, newestConversation } from "../conversation/find-conversation.js";

type Sessions = Pick<SessionManager, "get" | "setClaudeSession">;

const TICK_MS = 500;
const LIMIT_MS = 20_000;

/** The current watch of each card. A later one replaces it. */
const watches = new Map<string, symbol>();

/** Finds the agent's own id for a card's conversation by the file where the agent stores it, and records that id. */
export function watchAgentSessionId(taskId: string, workspace: string, sessions: Sessions): void {
  const watch = Symbol(taskId);
  watches.set(taskId, watch);
  void follow(taskId, workspace, sessions, () => watches.get(taskId) === watch);
}

export function stopSessionIdWatcher(taskId: string): void {
  watches.delete(taskId);
}

export function stopAllSessionIdWatchers(): void {
  watches.clear();
}

async function follow(taskId: string, workspace: string, sessions: Sessions, isCurrent: () => boolean) {
  for (const end = Date.now() + LIMIT_MS; Date.now() < end; ) {
    await wait(TICK_MS, { unref: true });
    if (!isCurrent()) return;
    if (await isKnown(taskId, workspace, sessions)) {
      // During the awaits in `isKnown`, a later watch may have taken the entry, which must then
      // stay.
      if (isCurrent()) watches.delete(taskId);
      return;
    }
  }
  if (!isCurrent()) return;
  watches.delete(taskId);
  // After 20 seconds, at most 40 ticks, one last lookup follows.
  await claudeSessionIdOf(sessions, taskId, workspace);
}

async function isKnown(taskId: string, workspace: string, sessions: Sessions): Promise<boolean> {
  try {
    if ((await sessions.get(taskId))?.claudeSessionId) return true;
    const conversation = await newestConversation(workspace);
    if (conversation) await sessions.setClaudeSession(taskId, conversation.id);
    return conversation !== null;
  } catch {
    // A failed read counts as unknown, so the next tick tries again.
    return false;
  }
}
