import type { AgentsContext } from "../../agents/context.js";
import { RpcError } from "../../lib/rpc-error.js";
import { getMailProvider } from "../mail/mail-provider.js";

/** Null when the mail account can't tell, or there is none. */
export async function unreadCount(): Promise<number | null> {
  return null;
}

/** Saves the pictures of the mail that a card came from beside the card. */
export async function attachImagesToCard(
  ctx: Pick<AgentsContext, "config" | "getBoardManager">,
  { slug, cardId }: { slug: string; cardId: string },
): Promise<{ images: number }> {
  getMailProvider(ctx.config);
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  if (!card) throw new RpcError("NOT_FOUND", "Card not found");
  if (!card.sourceEmail?.messageId) {
    throw new RpcError("PRECONDITION_FAILED", "That card did not come from an email.");
  }
  throw new RpcError("PRECONDITION_FAILED", "This mail provider cannot fetch attachments.");
}

export async function listLabels(): Promise<{ id: string; name: string }[]> {
  throw new RpcError("PRECONDITION_FAILED", "Gmail is not connected.");
}
