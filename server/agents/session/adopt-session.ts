import { homedir } from "node:os";
import type { AgentsContext } from "../context.js";
import { readAgentEnd } from "../terminal/agent-shell.js";
import { agentEndPath } from "../terminal/buffer-file.js";
import { isTmuxAvailable, tmuxHasSession, tmuxSocket } from "../terminal/tmux.js";

import type { SessionContext } from "./card-session.js";
import { followAgent } from "./follow-agent.js";

/** Checks whether an agent of this card is running, including one that kept running in tmux while no server ran. */
export async function hasLivingAgent(
  { terminalManager }: Pick<AgentsContext, "terminalManager">,
  { cardId, sessions }: Pick<SessionContext, "cardId" | "sessions">,
): Promise<boolean> {
  if (terminalManager.isAlive(cardId)) return true;
  if (!(await isTmuxAvailable())) return false;
  const socket = (await sessions.get(cardId))?.tmuxSocket ?? tmuxSocket(cardId);
  // Also check whether the agent's end was recorded, because another window of the same tmux server can outlive the
  // agent.
  return (await tmuxHasSession(socket)) && (await readAgentEnd(agentEndPath(cardId))) === null;
}

/**
 * Connects this process to an agent that kept running without it, for example after a restart of the server. Doesn't
 * change the card or the session's state, because the user may have moved the card to Review. Call `deliverOwedPrompt`
 * afterwards, because the agent may not have received all texts yet.
 */
export async function attachAgent(
  ctx: AgentsContext,
  session: SessionContext,
  /** Null if the folder no longer exists. */
  workspace: string | null,
): Promise<void> {
  const { cardId, sessions } = session;
  const socket = (await sessions.get(cardId))?.tmuxSocket ?? tmuxSocket(cardId);
  await ctx.terminalManager.attachExisting(cardId, socket, { cwd: workspace ?? homedir() });
  followAgent(ctx, session, workspace, "start");
  await sessions.clearInterrupted(cardId);
}
