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

/** The card of a reviewed design. All clients' designs are in one project, and most of them have a first version. */
export function reviewedCard(
  { design_card_id, version, page_url }: Reviewed,
  cards: readonly Readonly<Card>[],
): Readonly<Card> | undefined {
  const isReviewed = ({ previewVersion, previewUrl }: Readonly<Card>) =>
    version !== null && previewVersion === version && isPageOf(previewUrl, page_url);
  return cards.find(({ id }) => id === design_card_id) ?? cards.find(isReviewed);
}

export interface ReviewedDesign {
  /** Empty for a design that has no card. */
  designCardId: string;
  designTitle: string;
  /** Where there is no card: what was published. Null where that can't be found either. */
  pages?: PublishedPages | null;
}

/** What a review is told to be about. Without its design it names the client. */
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

/** Whether a version was published from this machine: a shared gallery lists those of colleagues, too. */
export async function publishedHere(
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
