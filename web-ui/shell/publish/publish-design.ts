import { longCall, type RpcOutputs, server } from "../../kit/rpc.js";
import { refreshCards } from "../cards/card-lists.js";
import { pageCache } from "../page-cache.js";
import type { PublishRequest } from "./publish-request.js";

export type PublishedDesign = RpcOutputs["board"]["publishPreview"];

/** Identifies the publishing of a card's design, so that it runs only once at a time, whatever screen started it. */
export const publishName = (cardId: string) => `publish ${cardId}`;

export async function publishDesign(
  card: { slug: string; cardId: string },
  { title, author, ...request }: PublishRequest,
): Promise<PublishedDesign> {
  const input = { ...card, ...request, previewTitle: title || undefined, author: author || undefined };
  const published = await server.board.publishPreview.mutate(input, longCall);
  void refreshCards();
  // Load these again, because the client's next design gets another number, and the client may be new.
  void pageCache.board.nextClientVersion.invalidate();
  void pageCache.board.listShowcaseSlugs.invalidate();
  return published;
}
