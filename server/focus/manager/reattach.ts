import { homedir } from "node:os";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { readAgentEnd } from "../../agents/terminal/agent-shell.js";
import { agentEndPath } from "../../agents/terminal/buffer-file.js";
import { findLivingSessions } from "../../agents/terminal/living-sessions.js";
import { tmuxHasSession, tmuxSocket } from "../../agents/terminal/tmux.js";
import { entryExists } from "../../lib/file-there.js";
import { logFailure } from "../../lib/log.js";
import { mapInParallel } from "../../store/trust/map-in-parallel.js";
import type { ManagerParts } from "./needs.js";
import { focusTerminalId } from "./terminal-ids.js";

const AGENTS_AT_ONCE = 4;

const socketOf = ({ id }: FocusSession) => tmuxSocket(focusTerminalId(id));

/**
 * Returns the sessions that have an agent in tmux. Checks them all together, because that is much faster. Throws if the
 * check fails.
 */
export async function withLivingAgent(sessions: readonly FocusSession[]): Promise<FocusSession[]> {
  // Sessions without a conversation never had an agent, because the conversation's id is saved before the agent starts.
  const started = sessions.filter(({ claudeSessionId }) => claudeSessionId !== undefined);
  const living = await findLivingSessions(started.map(socketOf));
  return started.filter((session) => living.has(socketOf(session)));
}

/** Attaches this server to the agents that outlived the last one, and returns the ids of their sessions. */
export async function attachAgents(
  parts: Pick<ManagerParts, "terminal" | "live">,
  sessions: readonly FocusSession[],
): Promise<string[]> {
  const candidates = sessions.filter(
    ({ id, runtime, workingProjectDir }) =>
      runtime === "claude" && workingProjectDir !== "" && !parts.terminal.isAlive(focusTerminalId(id)),
  );
  const living = await withLivingAgent(candidates);
  const attached = await mapInParallel(living, AGENTS_AT_ONCE, async (session) => {
    try {
      return (await attachAgent(parts, session)) ? [session.id] : [];
    } catch (error) {
      logFailure("focus", `Plenara: Focus session ${session.id} did not reattach`, error);
      return [];
    }
  });
  return attached.flat();
}

async function attachAgent(
  { terminal, live }: Pick<ManagerParts, "terminal" | "live">,
  session: FocusSession,
): Promise<boolean> {
  const terminalId = focusTerminalId(session.id);
  // Skip an agent that has ended. Its tmux server only continues to run because it has another tmux window.
  if ((await readAgentEnd(agentEndPath(terminalId))) !== null) return false;
  // Don't skip this check, because it also recreates the tmux socket if that was lost.
  if (!(await tmuxHasSession(socketOf(session)))) return false;
  const folder = session.workingProjectDir;
  await terminal.attachExisting(terminalId, socketOf(session), {
    cwd: (await entryExists(folder)) ? folder : homedir(),
  });
  await live.afterSpawn(session, terminalId);
  return true;
}
