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
import { promptChecksum } from "./given-prompt.js";
import { deliverPrompts } from "./owed-prompt.js";
import { watchAgentSessionId } from "./prompt-delivery.js";
import { endIfStopped } from "./stopped-start.js";
import { isWrittenByTeam } from "./written-by-team.js";

export interface Launch {
  workspace: string;
  command: AgentCommand;
  /** The texts for the agent, in order. */
  prompts: readonly string[];
  /** Whether the agent knows nothing of what the card's earlier agents did. If so, it gets a new session record. */
  isNew: boolean;
  /** Whether the card's prompt is one of the texts. */
  hasPrompt: boolean;
  /** The names that this machine has written on the card for this agent. */
  takenAs: readonly CardOwner[];
  /** What a team member has just written for the agent. It's a part of `prompts`. */
  said?: string | undefined;
  origin: AgentOrigin;
}

/** Starts a card's agent. Only `bringAgent` may call this. */
export async function launchAgent(
  ctx: AgentsContext,
  session: CardSession,
  { workspace, command, prompts, isNew, hasPrompt, takenAs, said, origin }: Launch,
): Promise<void> {
  const { slug, cardId, card, board, sessions } = session;
  const { agent, args, env, newSessionId } = command;
  await endIfStopped(ctx, session);
  await noteTypedTexts(prompts, { fresh: said, card: isWrittenByTeam(card) ? card : null });
  // Write everything before the agent starts. If this server crashes in between, the next server then finds the agent
  // and its prompts.
  const before = await sessions.get(cardId);
  if (isNew || !before) await sessions.create(cardId, workspace, card.totalTimeMs ?? 0);
  // An agent that gets no text waits for its user, so it isn't "running".
  const state = prompts.length > 0 ? "running" : cardAtRest(card, null).state;
  await sessions.setLaunched(cardId, {
    claudeSessionId: newSessionId,
    tmuxSocket: tmuxSocket(cardId),
    brainTokenFingerprint: tokenFingerprint(getBrainToken()),
    mcpTransport: ctx.config.cloud?.mcpTransport ?? "http",
    prompts,
    givenPrompt: hasPrompt ? promptChecksum(card.prompt) : undefined,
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

  // Set the state before typing anything, otherwise this could overwrite what a fast agent reports about its turn.
  await sessions.setState(cardId, state, { pid: ctx.terminalManager.getPid(cardId) ?? null });
  await endIfStopped(ctx, session);
  // Update the ticket, because it may have moved back while nobody was working on the card.
  if (isInProgress(card.columnId)) ctx.ticketSync.cardMoved(slug, board, cardId, card.columnId);
  void deliverPrompts(ctx, session);
}
