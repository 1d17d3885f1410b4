import { inBackground } from "../../lib/in-background.js";
import { log, logWarning } from "../../lib/log.js";
import { hasAgentHooks } from "../agent/agent-hooks.js";
import { getAgentDescriptor } from "../agent/agent-registry.js";
import type { AgentsContext } from "../context.js";
import type { SessionContext } from "./card-session.js";
import { deliverPendingPrompt, writeToLiveTerminal } from "./prompt-delivery.js";

type PromptedSession = Pick<SessionContext, "cardId" | "board" | "sessions">;

/**
 * Delivers the texts that a card's agent was started with. Don't wait for this, because the agent may ask a question
 * first.
 */
export async function deliverPrompts(ctx: AgentsContext, prompted: PromptedSession): Promise<void> {
  if (await deliver(ctx, prompted)) return;
  log("session", `${prompted.cardId}: its prompt was not delivered and stays recorded for the next start`);
}

/**
 * Sends a text to a running agent without waiting for its delivery. Records the text first, because it may have to wait
 * until the user has sent their own text in the agent's input. False if no agent is running.
 */
export async function messageAgent(
  { terminalManager }: Pick<AgentsContext, "terminalManager">,
  { cardId, sessions }: Pick<SessionContext, "cardId" | "sessions">,
  text: string,
): Promise<boolean> {
  if (!terminalManager.isAlive(cardId)) return false;
  if (!(await sessions.addPendingPrompt(cardId, text))) {
    return writeToLiveTerminal(terminalManager, cardId, text);
  }
  inBackground("session", `a text for ${cardId}`, deliverAndFollow(terminalManager, sessions, cardId));
  return true;
}

/**
 * Delivers the recorded texts. Agents with hooks then report the start of their turn. For others, record it here,
 * otherwise the turn would never end.
 */
async function deliverAndFollow(
  terminals: AgentsContext["terminalManager"],
  sessions: SessionContext["sessions"],
  cardId: string,
): Promise<void> {
  if (!(await deliverPendingPrompt(terminals, sessions, cardId))) return;
  if ((await sessions.get(cardId))?.claudeSessionId === null) await sessions.beginTurn(cardId);
}

/** Delivers the texts that an earlier server or an earlier attempt couldn't deliver. Never throws. */
export async function deliverOwedPrompt(ctx: AgentsContext, prompted: PromptedSession): Promise<void> {
  const { cardId, sessions } = prompted;
  const owed = (await sessions.get(cardId).catch(() => null))?.pendingPrompt?.length ?? 0;
  if (owed === 0) return;
  log("tmux-reattach", `${cardId} was still owed ${owed} command(s); delivering`);
  if (await deliver(ctx, prompted)) return;
  const where = "stays recorded for the next start";
  logWarning("tmux-reattach", `${cardId}: its owed prompt was still not delivered and ${where}`);
}

async function deliver(ctx: AgentsContext, { cardId, board, sessions }: PromptedSession): Promise<boolean> {
  if (!(await deliverPendingPrompt(ctx.terminalManager, sessions, cardId))) return false;
  try {
    // Record the start of the turn if the agent has no hooks that report it. Otherwise the card would wait forever.
    const [card, session] = await Promise.all([board.getCard(cardId), sessions.get(cardId)]);
    if (!card || !session) return true;
    const reports =
      getAgentDescriptor(card.agent).id === "claude" && (await hasAgentHooks(session.workspacePath));
    if (!reports) await sessions.markTurnStarted(cardId);
  } catch {
    // Ignore the error, because the agent has received its prompt.
  }
  return true;
}
