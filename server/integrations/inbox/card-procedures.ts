/*
 * Fetches the pictures of a card's source mail again and stores them in the card's assets folder.
 * It first checks that the card exists, that it came from a mail and that credentials are there,
 * and only then contacts the mail provider.
 */
import type { AgentsContext } from "../../agents/context.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { getCardAssetsDir } from "../../store/paths.js";
import { readCredentials } from "../mail/google-credentials.js";
import { getMailProvider } from "../mail/mail-provider.js";
import { imagesOf, readImages, saveInlineImages } from "./inline-images.js";

/** Downloads the pictures of the mail that a card came from, and saves them with the card. */
export async function attachImagesToCard(
  ctx: Pick<AgentsContext, "config" | "getBoardManager">,
  { slug, cardId }: { slug: string; cardId: string },
): Promise<{ images: number }> {
  const board = await ctx.getBoardManager(slug);
  const card = await board.getCard(cardId);
  if (!card) throw new RpcError("NOT_FOUND", "Card not found");
  const messageId = card.sourceEmail?.messageId;
  if (!messageId) {
    throw new RpcError("PRECONDITION_FAILED", "That card did not come from an email.");
  }
  // These checks stand outside the `try`, so their error codes reach the caller. Failures inside
  // it all become INTERNAL_SERVER_ERROR.
  if (!(await readCredentials())) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      "Gmail is not connected. Connect it in Settings → Connections → Integrations.",
    );
  }
  try {
    const provider = getMailProvider(ctx.config);
    const mail = await provider.getThreadBody(messageId);
    // The provider returns this failure as a value, so it has to be thrown to reach the handler
    // below.
    if (mail.error) throw new Error(mail.error);
    const found = imagesOf(mail);
    const images = await readImages(found, (id) => provider.getAttachmentBytes(messageId, id));
    // Fails only if there were pictures to download and none arrived. If some arrived, those are
    // saved and counted, and a mail without pictures gives 0.
    if (images.length === 0 && found.some(({ attachmentId }) => attachmentId)) {
      throw new Error("Gmail did not hand over the images of that email. Try again.");
    }
    await saveInlineImages(getCardAssetsDir(board.slug, cardId), images);
    return { images: images.length };
  } catch (error) {
    throw new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error));
  }
}
