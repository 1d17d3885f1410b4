import { RpcError } from "../../lib/rpc-error.js";
import type { AgentsContext } from "../context.js";

type Context = Pick<AgentsContext, "getFocusStore">;

/** Throws if a Focus session has one of the cards, because such cards are changed in Focus. */
export async function assertNotFocusManaged(ctx: Context, cardIds: readonly string[]): Promise<void> {
  if (!(await isInFocus(ctx, cardIds))) return;
  throw new RpcError("BAD_REQUEST", "This card is managed by a Focus session — unlink it in Focus first");
}

/**
 * Like `assertNotFocusManaged`, but with the error for callers that start the card's own agent or complete the card.
 */
export async function assertNoFocusSession(ctx: Context, cardId: string): Promise<void> {
  if (!(await isInFocus(ctx, [cardId]))) return;
  throw new RpcError("FORBIDDEN", "This card is tracked by a Focus session and is read-only on the board.");
}

/** Whether one of the cards belongs to a Focus session, idle or not. */
export async function isInFocus({ getFocusStore }: Context, cardIds: readonly string[]): Promise<boolean> {
  const sessions = await (await getFocusStore()).list();
  return sessions.some(({ cardLink }) => cardLink && cardIds.includes(cardLink.cardId));
}
