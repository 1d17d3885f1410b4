import { RpcError } from "../../lib/rpc-error.js";
import type { AgentsContext } from "../context.js";

/** A card that a session in Focus works on is changed there. */
export async function assertNotFocusManaged(
  { getFocusStore }: Pick<AgentsContext, "getFocusStore">,
  cardIds: readonly string[],
): Promise<void> {
  const sessions = await (await getFocusStore()).list();
  if (!sessions.some(({ cardLink }) => cardLink && cardIds.includes(cardLink.cardId))) return;
  throw new RpcError("BAD_REQUEST", "This card is managed by a Focus session — unlink it in Focus first");
}
