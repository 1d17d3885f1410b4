import { homedir } from "node:os";
import type { AgentsContext } from "../context.js";
import { readAgentEnd } from "../terminal/agent-shell.js";
import { agentEndPath } from "../terminal/buffer-file.js";
import { isTmuxAvailable, tmuxHasSession, tmuxSocket } from "../terminal/tmux.js";

import type { SessionPlace } from "./card-session.js";
import { followAgent } from "./follow-agent.js";

/** Whether an agent of this card is at work, also one that went on in tmux while no server ran. */
export async function hasLivingAgent(
  { terminalManager }: Pick<AgentsContext, "terminalManager">,
  { cardId, sessions }: Pick<SessionPlace, "cardId" | "sessions">,
): Promise<boolean> {
  if (terminalManager.isAlive(cardId)) return true;
  if (!(await isTmuxAvailable())) return false;
  const socket = (await sessions.get(cardId))?.tmuxSocket ?? tmuxSocket(cardId);
  // Another window of the same tmux server outlives the agent.
  return (await tmuxHasSession(socket)) && (await readAgentEnd(agentEndPath(cardId))) === null;
}

/**
 * Connects this process to an agent that went on without it, as at a restart of the server. Card and session stay as
 * they are: a card in Review was put there. What the agent is still owed comes with `deliverOwedPrompt`.
 */
export async function attachAgent(
  ctx: AgentsContext,
  place: SessionPlace,
  /** Null when the folder is gone. */
  workspace: string | null,
): Promise<void> {
  const { cardId, sessions } = place;
  const socket = (await sessions.get(cardId))?.tmuxSocket ?? tmuxSocket(cardId);
  await ctx.terminalManager.attachExisting(cardId, socket, { cwd: workspace ?? homedir() });
  followAgent(ctx, place, workspace, "start");
  await sessions.clearInterrupted(cardId);
}
