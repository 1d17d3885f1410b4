import { cardDesign } from "../../../../common/designs/card-design.js";
import type { Card } from "../../../../common/records/board.js";
import { isLiveSiteRequest } from "../../../../common/reviews/live-site.js";
import { tokenOwner } from "../../../store/cloud/token-owner.js";
import type { CloudAccess, StoreContext } from "../../../store/context.js";
import { clientName, clientSlugOfPreviewUrl } from "../../showcase/clients.js";
import { readShowcaseHistory } from "../../showcase/history.js";
import { sharesShowcase } from "../../showcase/showcase.js";
import { isPageOf, type PublishedPages } from "../published-design.js";
import type { Feedback } from "./import-review-feedback.js";

type Reviewed = Pick<Feedback, "design_card_id" | "version" | "page_url">;

/**
 * Returns the card of a reviewed design. If no card has the id in the review, version and address must both match,
 * because one project has the designs of all clients and most of them have a version 1.
 */
export function reviewedCard(
  { design_card_id, version, page_url }: Reviewed,
  cards: readonly Readonly<Card>[],
): Readonly<Card> | undefined {
  const isReviewed = ({ previewVersion, previewUrl }: Readonly<Card>) =>
    version !== null && previewVersion === version && isPageOf(previewUrl, page_url);
  return cards.find(({ id }) => id === design_card_id) ?? cards.find(isReviewed);
}

export interface ReviewedDesign {
  /** Empty if the design has no card. For a live site, the id under which clients review it. */
  designCardId: string;
  designTitle: string;
  /** The design's published pages, if it has no card. Null if they can't be found either. */
  pages?: PublishedPages | null;
}

/** Returns the design that a review is about. If it can't be found, the title is the client's name. */
export async function reviewedDesign(
  row: Reviewed,
  cards: readonly Readonly<Card>[],
  slug: string,
  findPages: () => Promise<PublishedPages | null>,
): Promise<ReviewedDesign> {
  const card = reviewedCard(row, cards);
  if (card) return { designCardId: card.id, designTitle: cardDesign(card).title };
  const { design_card_id: asked, page_url } = row;
  const client = clientSlugOfPreviewUrl(page_url ?? "");
  const designTitle = client ? clientName(client) : slug;
  if (asked && isLiveSiteRequest(asked)) return { designCardId: asked, designTitle };
  const pages = await findPages();
  return { designCardId: "", designTitle: pages?.previewTitle || designTitle, pages };
}

/**
 * Returns a function that checks whether this machine's user has published the reviewed version. Colleagues' versions
 * don't count, although a shared gallery lists them too.
 */
export async function createOwnPublishCheck(
  config: StoreContext["config"],
  cloud: CloudAccess,
): Promise<(row: Reviewed) => boolean> {
  const { publishes } = await readShowcaseHistory();
  const owner = sharesShowcase(config) ? await tokenOwner(cloud) : null;
  const own = publishes.filter(({ author }) => !sharesShowcase(config) || (owner && author === owner.name));
  return ({ design_card_id, version, page_url }) =>
    own.some(
      (publish) =>
        publish.version === version && (publish.cardId === design_card_id || isPageOf(publish.url, page_url)),
    );
}
