import type { AgentsContext } from "../../agents/context.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { getCardAssetsDir } from "../../store/paths.js";
import { gmailAuthMessage } from "../gmail/gmail-errors.js";
import type { GmailLabel } from "../gmail/gmail-labels.js";
import { readCredentials } from "../mail/google-credentials.js";
import { getMailProvider } from "../mail/mail-provider.js";
import { saveInlineImages } from "./inline-images.js";

const COUNT_FRESH_MS = 50_000;
const COUNT_LIMIT_MS = 10_000;

let counted: { atMs: number; count: Promise<number | null> } | null = null;

/** Null when the mail account can't tell, or there is none. Every window asks each minute: one answer serves all. */
export function unreadCount({ config }: Pick<AgentsContext, "config">): Promise<number | null> {
  const now = Date.now();
  if (!counted || now - counted.atMs >= COUNT_FRESH_MS) {
    counted = { atMs: now, count: askForCount(config).catch(() => null) };
  }
  return counted.count;
}

async function askForCount(config: AgentsContext["config"]): Promise<number> {
  const provider = getMailProvider(config, {
    signal: AbortSignal.timeout(COUNT_LIMIT_MS),
    // The next poll is the next try.
    sleep: () => Promise.reject(new Error("Gmail can't tell now.")),
  });
  return provider.unreadCount();
}

export async function listLabels({ config }: Pick<AgentsContext, "config">): Promise<GmailLabel[]> {
  try {
    return await getMailProvider(config).listLabels();
  } catch (error) {
    throw new RpcError("INTERNAL_SERVER_ERROR", gmailAuthMessage(error) ?? errorMessage(error));
  }
}

/** Saves the pictures of the mail that a card came from beside the card. */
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
  if (!(await readCredentials())) {
    throw new RpcError("PRECONDITION_FAILED", "This mail provider cannot fetch attachments.");
  }
  try {
    const provider = getMailProvider(ctx.config);
    const { inlineImages = [], error } = await provider.getThreadBody(messageId);
    if (error) throw new Error(error);
    const saved = await saveInlineImages(getCardAssetsDir(board.slug, cardId), inlineImages, (id) =>
      provider.getAttachmentBytes(messageId, id),
    );
    return { images: saved.length };
  } catch (error) {
    throw new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error));
  }
}
