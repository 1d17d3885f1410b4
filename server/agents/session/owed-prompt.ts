import { inBackground } from "../../lib/in-background.js";
import { log, logWarning } from "../../lib/log.js";
import { hasAgentHooks } from "../agent/agent-hooks.js";
import { getAgentDescriptor } from "../agent/agent-registry.js";
import type { AgentsContext } from "../context.js";
import type { SessionPlace } from "./card-session.js";
import { deliverPendingPrompt, writeToLiveTerminal } from "./prompt-delivery.js";

type Place = Pick<SessionPlace, "cardId" | "board" | "sessions">;

/** Gives a card's agent what it was started with. Nobody waits for that: the agent may have a question first. */
export async function deliverPrompts(ctx: AgentsContext, place: Place): Promise<void> {
  if (await deliver(ctx, place)) return;
  log("session", `${place.cardId}: its prompt was not delivered and stays recorded for the next start`);
}

/**
 * Says something to an agent that is there already, without waiting until it has it. It is recorded first: a person's own
 * words may stand in its input, and the text waits until they are sent. False when nobody is there.
 */
export async function tellAgent(
  { terminalManager }: Pick<AgentsContext, "terminalManager">,
  { cardId, sessions }: Pick<SessionPlace, "cardId" | "sessions">,
  text: string,
): Promise<boolean> {
  if (!terminalManager.isAlive(cardId)) return false;
  if (!(await sessions.addPendingPrompt(cardId, text))) {
    return writeToLiveTerminal(terminalManager, cardId, text);
  }
  inBackground("session", `a text for ${cardId}`, deliverAndFollow(terminalManager, sessions, cardId));
  return true;
}

/** The hooks of the others say themselves that a turn has begun. Without that, nobody would ever end it. */
async function deliverAndFollow(
  terminals: AgentsContext["terminalManager"],
  sessions: SessionPlace["sessions"],
  cardId: string,
): Promise<void> {
  if (!(await deliverPendingPrompt(terminals, sessions, cardId))) return;
  if ((await sessions.get(cardId))?.claudeSessionId === null) await sessions.beginTurn(cardId);
}

/** Gives an agent what an earlier server could not, or what an earlier try did not bring. Never fails. */
export async function deliverOwedPrompt(ctx: AgentsContext, place: Place): Promise<void> {
  const { cardId, sessions } = place;
  const owed = (await sessions.get(cardId).catch(() => null))?.pendingPrompt?.length ?? 0;
  if (owed === 0) return;
  log("tmux-reattach", `${cardId} was still owed ${owed} command(s); delivering`);
  if (await deliver(ctx, place)) return;
  const where = "stays recorded for the next start";
  logWarning("tmux-reattach", `${cardId}: its owed prompt was still not delivered and ${where}`);
}

async function deliver(ctx: AgentsContext, { cardId, board, sessions }: Place): Promise<boolean> {
  if (!(await deliverPendingPrompt(ctx.terminalManager, sessions, cardId))) return false;
  try {
    // Claude's hooks tell when its turn begins. Without them nobody does, and the card would wait for ever.
    const [card, session] = await Promise.all([board.getCard(cardId), sessions.get(cardId)]);
    if (!card || !session) return true;
    const reports =
      getAgentDescriptor(card.agent).id === "claude" && (await hasAgentHooks(session.workspacePath));
    if (!reports) await sessions.markTurnStarted(cardId);
  } catch {
    // The agent has its prompt, which counts.
  }
  return true;
}
