import { homedir } from "node:os";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { readAgentEnd } from "../../agents/terminal/agent-shell.js";
import { agentEndPath } from "../../agents/terminal/buffer-file.js";
import { findLivingSessions } from "../../agents/terminal/living-sessions.js";
import { tmuxHasSession, tmuxSocket } from "../../agents/terminal/tmux.js";
import { entryExists } from "../../lib/file-there.js";
import { logFailure } from "../../lib/log.js";
import { mapSideBySide } from "../../store/trust/side-by-side.js";
import type { ManagerParts } from "./needs.js";
import { focusTerminalId } from "./terminal-ids.js";

const AGENTS_AT_ONCE = 4;

const socketOf = ({ id }: FocusSession) => tmuxSocket(focusTerminalId(id));

/** Of many sessions those with an agent in tmux. All are asked for at once; the question can fail. */
export async function withLivingAgent(sessions: readonly FocusSession[]): Promise<FocusSession[]> {
  // The one thing that is recorded before an agent lives.
  const started = sessions.filter(({ claudeSessionId }) => claudeSessionId !== undefined);
  const living = await findLivingSessions(started.map(socketOf));
  return started.filter((session) => living.has(socketOf(session)));
}

/** Connects this server to the agents that went on without one, and gives the ids of their sessions. */
export async function attachAgents(
  parts: Pick<ManagerParts, "terminal" | "live">,
  sessions: readonly FocusSession[],
): Promise<string[]> {
  const candidates = sessions.filter(
    ({ id, runtime, workingProjectDir }) =>
      runtime === "claude" && workingProjectDir !== "" && !parts.terminal.isAlive(focusTerminalId(id)),
  );
  const living = await withLivingAgent(candidates);
  const attached = await mapSideBySide(living, AGENTS_AT_ONCE, async (session) => {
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
  // Another window of the same tmux server outlives the agent.
  if ((await readAgentEnd(agentEndPath(terminalId))) !== null) return false;
  // Also brings back a socket that was lost.
  if (!(await tmuxHasSession(socketOf(session)))) return false;
  const folder = session.workingProjectDir;
  await terminal.attachExisting(terminalId, socketOf(session), {
    cwd: (await entryExists(folder)) ? folder : homedir(),
  });
  await live.afterSpawn(session, terminalId);
  return true;
}
