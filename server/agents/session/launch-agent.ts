import { isInProgress } from "../../../common/records/columns.js";
import { invalidateActiveSessionCards } from "../../store/board/active-session-cards.js";
import { tokenFingerprint } from "../../store/cloud/token-outcome.js";
import { getBrainToken } from "../../store/tokens/minted-tokens.js";
import type { AgentsContext } from "../context.js";
import { noteTypedTexts } from "../memory/typed-lines.js";
import { tmuxSocket } from "../terminal/tmux.js";
import type { AgentCommand } from "./agent-command.js";
import type { CardSession } from "./card-session.js";
import { type AgentOrigin, followAgent } from "./follow-agent.js";
import { markOfPrompt } from "./given-prompt.js";
import { moveCardToInProgress } from "./move-card.js";
import { deliverPrompts } from "./owed-prompt.js";
import { watchAgentSessionId } from "./prompt-delivery.js";
import { endIfStopped } from "./stopped-start.js";
import { isWrittenByTeam } from "./written-by-team.js";

export interface Launch {
  workspace: string;
  command: AgentCommand;
  /** What the agent is to be told, one text after another. */
  prompts: readonly string[];
  /** What somebody of the team wrote of that, besides the card. */
  said?: string | undefined;
  origin: AgentOrigin;
}

/** Starts the agent of a card that has a session record, and gives whether the card stands in In Progress. */
export async function launchAgent(
  ctx: AgentsContext,
  session: CardSession,
  { workspace, command, prompts, said, origin }: Launch,
): Promise<boolean> {
  const { slug, cardId, card, project, board, sessions } = session;
  const { agent, args, env, newSessionId } = command;
  await endIfStopped(ctx, session);
  await noteTypedTexts(prompts, { fresh: said, card: isWrittenByTeam(card) ? card : null });
  // All of it before the agent lives: after a crash in between, the next server finds the agent and its prompts.
  const before = (await sessions.get(cardId))?.state ?? "idle";
  await sessions.setLaunched(cardId, {
    claudeSessionId: newSessionId,
    tmuxSocket: tmuxSocket(cardId),
    brainTokenFingerprint: tokenFingerprint(getBrainToken()),
    mcpTransport: ctx.config.cloud?.mcpTransport ?? "http",
    prompts,
    givenPrompt: markOfPrompt(card.prompt),
    state: "running",
    workspacePath: workspace,
  });
  try {
    const options = { cwd: workspace, env, useTmux: true, folderScanned: true, card: cardId };
    await ctx.terminalManager.spawn(cardId, agent.bin, args, options);
  } catch (error) {
    await sessions.setState(cardId, before).catch(() => undefined);
    throw error;
  }
  followAgent(ctx, session, workspace, origin);
  if (agent.transcript) watchAgentSessionId(cardId, workspace, sessions);

  // Before anything is typed: what a quick agent reports of its turn must not be overwritten.
  await sessions.setState(cardId, "running", { pid: ctx.terminalManager.getPid(cardId) ?? null });
  await endIfStopped(ctx, session);
  const stays = isInProgress(card.columnId);
  // Its ticket may have gone back while nobody worked on the card.
  if (stays) ctx.ticketSync.cardMoved(slug, board, cardId, card.columnId);
  const isThere = stays || (await moveCardToInProgress(board, cardId));
  invalidateActiveSessionCards(project.id);
  void deliverPrompts(ctx, session);
  return isThere;
}
