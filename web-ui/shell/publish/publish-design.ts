import { longCall, type RpcOutputs, server } from "../../kit/rpc.js";
import { refreshCards } from "../cards/card-lists.js";
import { pageCache } from "../page-cache.js";
import type { PublishRequest } from "./publish-request.js";

export type PublishedDesign = RpcOutputs["board"]["publishPreview"];

/** Under which a card's design is published once at a time, wherever it was begun. */
export const publishName = (cardId: string) => `publish ${cardId}`;

/** Publishes what a card has built, for others to see. */
export async function publishDesign(
  card: { slug: string; cardId: string },
  { title, author, ...request }: PublishRequest,
): Promise<PublishedDesign> {
  const input = { ...card, ...request, previewTitle: title || undefined, author: author || undefined };
  const published = await server.board.publishPreview.mutate(input, longCall);
  void refreshCards();
  // The client's next design gets another number, and the client may be a new one.
  void pageCache.board.nextClientVersion.invalidate();
  void pageCache.board.listShowcaseSlugs.invalidate();
  return published;
}
