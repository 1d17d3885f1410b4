import { isInProgress } from "../../../common/records/columns.js";
import type { CardOwner } from "../../../common/records/session.js";
import { tokenFingerprint } from "../../store/cloud/token-outcome.js";
import { getBrainToken } from "../../store/tokens/minted-tokens.js";
import type { AgentsContext } from "../context.js";
import { noteTypedTexts } from "../memory/typed-lines.js";
import { tmuxSocket } from "../terminal/tmux.js";
import type { AgentCommand } from "./agent-command.js";
import { cardAtRest } from "./card-at-rest.js";
import type { CardSession } from "./card-session.js";
import { type AgentOrigin, followAgent } from "./follow-agent.js";
import { markOfPrompt } from "./given-prompt.js";
import { deliverPrompts } from "./owed-prompt.js";
import { watchAgentSessionId } from "./prompt-delivery.js";
import { endIfStopped } from "./stopped-start.js";
import { isWrittenByTeam } from "./written-by-team.js";

export interface Launch {
  workspace: string;
  command: AgentCommand;
  /** What the agent is to be told, one text after another. */
  prompts: readonly string[];
  /** It knows nothing of what earlier agents of the card did, and begins a record of its own. */
  isNew: boolean;
  /** The card's prompt is among the texts. */
  hasPrompt: boolean;
  /** The names that this machine has written on the card for it. */
  takenAs: readonly CardOwner[];
  /** What somebody of the team wrote of that, besides the card. */
  said?: string | undefined;
  origin: AgentOrigin;
}

/** Starts a card's agent. Nobody but `bringAgent` calls this. */
export async function launchAgent(
  ctx: AgentsContext,
  session: CardSession,
  { workspace, command, prompts, isNew, hasPrompt, takenAs, said, origin }: Launch,
): Promise<void> {
  const { slug, cardId, card, board, sessions } = session;
  const { agent, args, env, newSessionId } = command;
  await endIfStopped(ctx, session);
  await noteTypedTexts(prompts, { fresh: said, card: isWrittenByTeam(card) ? card : null });
  // All of it before the agent lives: after a crash in between, the next server finds the agent and its prompts.
  const before = await sessions.get(cardId);
  if (isNew || !before) await sessions.create(cardId, workspace, card.totalTimeMs ?? 0);
  // One that is told nothing waits for its user.
  const state = prompts.length > 0 ? "running" : cardAtRest(card, null).state;
  await sessions.setLaunched(cardId, {
    claudeSessionId: newSessionId,
    tmuxSocket: tmuxSocket(cardId),
    brainTokenFingerprint: tokenFingerprint(getBrainToken()),
    mcpTransport: ctx.config.cloud?.mcpTransport ?? "http",
    prompts,
    givenPrompt: hasPrompt ? markOfPrompt(card.prompt) : undefined,
    state,
    takenAs,
    workspacePath: workspace,
  });
  try {
    const options = { cwd: workspace, env, useTmux: true, folderScanned: true, card: cardId };
    await ctx.terminalManager.spawn(cardId, agent.bin, args, options);
  } catch (error) {
    await (before ? sessions.restore(before) : sessions.remove(cardId)).catch(() => undefined);
    throw error;
  }
  followAgent(ctx, session, workspace, origin);
  if (agent.transcript) watchAgentSessionId(cardId, workspace, sessions);

  // Before anything is typed: what a quick agent reports of its turn must not be overwritten.
  await sessions.setState(cardId, state, { pid: ctx.terminalManager.getPid(cardId) ?? null });
  await endIfStopped(ctx, session);
  // Its ticket may have gone back while nobody worked on the card.
  if (isInProgress(card.columnId)) ctx.ticketSync.cardMoved(slug, board, cardId, card.columnId);
  void deliverPrompts(ctx, session);
}
