import type { SessionRecord, SessionState } from "../../../common/records/session.js";
import type { AgentsContext } from "../context.js";

/**
 * The state of a session as people see it. One that the last shut-down interrupted keeps its state on record, so that
 * a later start can go on with it; but when the server is through with that and no agent is there, it stands still.
 */
export function shownState(
  { hasRecovered, terminalManager }: Pick<AgentsContext, "hasRecovered" | "terminalManager">,
  { taskId, state, interruptedAt }: Readonly<SessionRecord>,
): SessionState {
  const isStranded = state === "running" && interruptedAt !== undefined && !terminalManager.isAlive(taskId);
  return isStranded && hasRecovered ? "paused" : state;
}

/** Whether a server that has just begun may still find this session's agent, which outlived the last one. */
export function mayBeFound(
  { hasRecovered }: Pick<AgentsContext, "hasRecovered">,
  { state, tmuxSocket }: Readonly<SessionRecord>,
): boolean {
  return !hasRecovered && tmuxSocket !== undefined && state !== "completed" && state !== "failed";
}
