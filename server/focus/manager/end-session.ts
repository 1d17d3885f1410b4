import { type FocusSession, MAX_SHELLS } from "../../../common/records/focus-session.js";
import { timeEntryDurationMs } from "../../../common/time/entries.js";
import type { TerminalManager } from "../../agents/terminal/terminal-manager.js";
import { postUsageEvent } from "../../agents/usage/usage-capture.js";
import { wait } from "../../lib/wait.js";
import { recordWorktree } from "../cards/own-worktree.js";
import { closeShell } from "../running/shells.js";
import { followConversation, forgetEmptyConversation } from "./conversations.js";
import type { ManagerParts } from "./needs.js";
import { focusTerminalId } from "./terminal-ids.js";

const CTRL_C = "\u0003";
const GRACE_MS = 2_500;
const PRESS_EVERY_MS = 200;

/** Ends a session's agent, its shells and its timer. Also ends an agent whose session no longer exists. */
export async function endSession(parts: ManagerParts, sessionId: string): Promise<void> {
  const { store, terminal, live, cards, chats } = parts;
  const session = await store.get(sessionId);
  const hasAgent = terminal.isAlive(focusTerminalId(sessionId));
  if (!session && !hasAgent) return;
  for (const { id } of session?.children ?? []) chats.abortChild(id);
  const shells = Array.from({ length: MAX_SHELLS }, (_, at) => closeShell(terminal, sessionId, at + 1));
  // End the agent even if the session was switched to a local model while it was running.
  const agent = hasAgent || session?.runtime === "claude" ? endAgent(parts, sessionId) : null;
  live.onKilled(sessionId, agent ?? undefined);
  await Promise.all([...shells, agent]);
  if (!session) return;
  if (session.runtime === "local") await store.setSpawnedAt(sessionId, null);
  // Update what is needed to resume the session. The agent may have switched to another conversation in a turn that was
  // too short for us to notice.
  else {
    // Record the worktree's branch, because the agent may have changed it, and from now on the worktree may be removed
    // at any time.
    await recordWorktree(store, session).catch(() => undefined);
    await followConversation(store, sessionId, { orCleared: false }).catch(() => null);
    await forgetEmptyConversation(store, sessionId, session.claudeSessionId);
  }
  const ended = await store.closeTimeEntry(sessionId);
  if (session.runtime === "claude") void reportUsage(ended);
  await cards.demoteTrackedCard(session);
}

async function endAgent({ terminal, setUp }: ManagerParts, sessionId: string): Promise<void> {
  const terminalId = focusTerminalId(sessionId);
  setUp.bumpGen(sessionId);
  await gracefulEnd(terminal, terminalId);
  // Also ends an agent in tmux that this server couldn't attach to.
  await terminal.killSession(terminalId);
}

/** Presses Ctrl+C, as a user would, and gives the agent time to end. */
async function gracefulEnd(
  terminal: Pick<TerminalManager, "isAlive" | "write">,
  terminalId: string,
): Promise<void> {
  for (let passedMs = 0; passedMs < GRACE_MS; passedMs += PRESS_EVERY_MS) {
    if (!terminal.isAlive(terminalId)) return;
    terminal.write(terminalId, CTRL_C);
    await wait(PRESS_EVERY_MS);
  }
}

function reportUsage(session: FocusSession): Promise<void> {
  const { id, claudeSessionId = null, cardLink, timeEntries } = session;
  return postUsageEvent({
    claudeSessionId,
    taskId: cardLink?.cardId ?? id,
    projectSlug: cardLink?.projectSlug,
    durationMs: timeEntries.reduce((sum, entry) => sum + timeEntryDurationMs(entry), 0),
    startedAt: timeEntries[0]?.start,
  });
}
