import type { SessionRecord, SessionState } from "../../../common/records/session.js";
import type { AgentsContext } from "../context.js";
import { PERMISSION_PROMPT } from "./hook-events.js";

/**
 * Returns a session's state as users see it. If the last shutdown interrupted a session, its record still says
 * "running", so that a later start can continue it. But once the server has finished its recovery and no agent is
 * there, the session counts as paused. A server that is closing has disconnected from its agents, which keep running.
 */
export function shownState(
  {
    hasRecovered,
    isClosing,
    terminalManager,
  }: Pick<AgentsContext, "hasRecovered" | "isClosing" | "terminalManager">,
  { taskId, state, interruptedAt }: Readonly<SessionRecord>,
): SessionState {
  const isStranded = state === "running" && interruptedAt !== undefined && !terminalManager.isAlive(taskId);
  return isStranded && hasRecovered && !isClosing ? "paused" : state;
}

/**
 * Returns what an agent did last. Null if that was a question that the user has answered, because the agent only reports
 * its next step once that is done, which can take minutes.
 */
export function shownActivity(
  { terminalManager }: Pick<AgentsContext, "terminalManager">,
  { taskId, latestActivity }: Readonly<SessionRecord>,
): SessionRecord["latestActivity"] {
  const isAnswered = latestActivity?.text === PERMISSION_PROMPT && terminalManager.isWorking(taskId);
  return isAnswered ? null : latestActivity;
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
