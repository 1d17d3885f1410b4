import { RpcError } from "../../lib/rpc-error.js";
import type { AgentsContext } from "../context.js";

type Context = Pick<AgentsContext, "getFocusStore">;

/** A card that a session in Focus works on is changed there. */
export async function assertNotFocusManaged(ctx: Context, cardIds: readonly string[]): Promise<void> {
  if (!(await isInFocus(ctx, cardIds))) return;
  throw new RpcError("BAD_REQUEST", "This card is managed by a Focus session — unlink it in Focus first");
}

/** For whoever brings an agent of the card's own to work, or completes the card, also while the session rests. */
export async function assertNoFocusSession(ctx: Context, cardId: string): Promise<void> {
  if (!(await isInFocus(ctx, [cardId]))) return;
  throw new RpcError("FORBIDDEN", "This card is tracked by a Focus session and is read-only on the board.");
}

/** Whether a session in Focus has one of the cards, at work or not. */
export async function isInFocus({ getFocusStore }: Context, cardIds: readonly string[]): Promise<boolean> {
  const sessions = await (await getFocusStore()).list();
  return sessions.some(({ cardLink }) => cardLink && cardIds.includes(cardLink.cardId));
}
