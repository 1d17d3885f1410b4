import type { SessionRecord, SessionState } from "../../../common/records/session.js";
import type { AgentsContext } from "../context.js";

/**
 * Returns a session's state as users see it. If the last shutdown interrupted a session, its record still says
 * "running", so that a later start can continue it. But once the server has finished its recovery and no agent is
 * there, the session counts as paused.
 */
export function shownState(
  { hasRecovered, terminalManager }: Pick<AgentsContext, "hasRecovered" | "terminalManager">,
  { taskId, state, interruptedAt }: Readonly<SessionRecord>,
): SessionState {
  const isStranded = state === "running" && interruptedAt !== undefined && !terminalManager.isAlive(taskId);
  return isStranded && hasRecovered ? "paused" : state;
}

/**
 * Checks whether a server that has just started may still find this session's agent, which outlived the previous
 * server.
 */
export function mayBeFound(
  { hasRecovered }: Pick<AgentsContext, "hasRecovered">,
  { state, tmuxSocket }: Readonly<SessionRecord>,
): boolean {
  return !hasRecovered && tmuxSocket !== undefined && state !== "completed" && state !== "failed";
}
