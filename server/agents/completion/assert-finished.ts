import { isTurnOpen } from "../../../common/open-turn.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { AgentsContext } from "../context.js";
import type { SessionPlace } from "../session/card-session.js";
import { hasUnsentText } from "../session/prompt-delivery.js";

/**
 * Refuses to complete a card whose agent has not finished, for an agent that asks. It sees no screen, and takes a card in
 * Review for done; but a card gets there too when its agent has crashed, and stays there for a moment when somebody has
 * told its agent more.
 */
export async function assertFinished(
  { terminalManager }: Pick<AgentsContext, "terminalManager">,
  { cardId, sessions }: Pick<SessionPlace, "cardId" | "sessions">,
): Promise<void> {
  const session = await sessions.get(cardId);
  const isThere = terminalManager.isAlive(cardId);
  const isAtWork = isThere && terminalManager.isWorking(cardId);
  if (isAtWork || (session && hasMoreToDo(session))) {
    throw new RpcError(
      "CONFLICT",
      isThere
        ? `The agent of card ${cardId} is at work again. Wait until board_card_status says review.`
        : `The agent of card ${cardId} was stopped in the middle of its work. Ask the user to resume or complete it.`,
    );
  }
  if (isThere && (await hasUnsentText(terminalManager, cardId))) {
    throw new RpcError("CONFLICT", `Somebody is writing to the agent of card ${cardId}. Try again later.`);
  }
}

/** Whether the agent was told something that it is not through with, or is still to be told. */
export function hasMoreToDo(session: Readonly<SessionRecord>): boolean {
  if (session.pendingPrompt?.length || isTurnOpen(session)) return true;
  // A session from before turns were noted: nobody knows how far its agent came.
  return !session.turn && !session.isMarked && session.state === "failed";
}
