import { homedir } from "node:os";
import { isInProgress } from "../../../common/records/columns.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { entryExists } from "../../lib/file-there.js";
import { log } from "../../lib/log.js";
import { invalidateActiveSessionCards } from "../../store/board/active-session-cards.js";
import type { AgentsContext } from "../context.js";
import { readAgentEnd } from "../terminal/agent-shell.js";
import { agentEndPath } from "../terminal/buffer-file.js";
import { isTmuxAvailable, tmuxHasSession, tmuxSocket } from "../terminal/tmux.js";

export { deliverOwedPrompt } from "./owed-prompt.js";

import type { CardSession, SessionPlace } from "./card-session.js";
import { prepareAwsEmulator } from "./emulator.js";
import { followAgent } from "./follow-agent.js";
import { moveCardToInProgress } from "./move-card.js";
import { deliverOwedPrompt, deliverPrompts } from "./owed-prompt.js";
import { prepareWorkspace } from "./prepare-workspace.js";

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

/**
 * Goes on with the agent that a card has instead of starting a second one, which would replace it. Null when the card
 * has none.
 */
export async function adoptSession(
  ctx: AgentsContext,
  session: CardSession,
): Promise<Readonly<SessionRecord> | null> {
  const { cardId, card, project, board, sessions } = session;
  if (!(await hasLivingAgent(ctx, session))) return null;
  const folder = (await sessions.get(cardId))?.workspacePath;
  const workspace = folder && (await entryExists(folder)) ? folder : await prepareWorkspace(ctx, session);
  if (!folder) await sessions.create(cardId, workspace, card.totalTimeMs ?? 0);
  await sessions.setTmuxSocket(cardId, tmuxSocket(cardId));

  const isAttached = ctx.terminalManager.isAlive(cardId);
  if (!isAttached) await attachAgent(ctx, session, workspace);
  const pid = ctx.terminalManager.getPid(cardId) ?? null;
  await sessions.setState(cardId, "running", { pid, workspacePath: workspace });
  if (!isInProgress(card.columnId)) await moveCardToInProgress(board, cardId);
  invalidateActiveSessionCards(project.id);
  // The start that it comes from may still be typing; then nothing will be left.
  void (isAttached ? deliverPrompts(ctx, session) : deliverOwedPrompt(ctx, session));

  log("session.start", `adopted live tmux session for ${cardId}`);
  const enabled = project.awsEmulator === true;
  void prepareAwsEmulator({ enabled, cardId, workspacePath: workspace, spawnEnv: {} });
  return sessions.get(cardId);
}
