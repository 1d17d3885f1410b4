import { errorSentence } from "../../../kit/error-sentence.js";
import { server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { pageCache } from "../../../shell/page-cache.js";
import type { CardOf } from "./replies.js";

/** Stores the model on the card, so that the agent gets it again when it is resumed. */
export async function saveModel({ slug, cardId }: CardOf, model: string): Promise<void> {
  try {
    await server.board.updateCard.mutate({ slug, cardId, updates: { model } });
    void pageCache.board.getCard.invalidate({ slug, cardId });
  } catch (error) {
    showToast(`Model set for now, but not saved: ${errorSentence(error)}`, "error");
  }
}
