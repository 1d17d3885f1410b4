import { cardDesign } from "../../../../common/designs/card-design.js";
import type { Card } from "../../../../common/records/board.js";
import { isLiveSiteRequest } from "../../../../common/reviews/live-site.js";
import { tokenOwner } from "../../../store/cloud/token-owner.js";
import type { CloudAccess, StoreContext } from "../../../store/context.js";
import { clientName, clientSlugOfPreviewUrl } from "../../showcase/clients.js";
import { readShowcaseHistory } from "../../showcase/history.js";
import { sharesShowcase } from "../../showcase/showcase.js";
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

/** What a review is told to be about. Without its design's card it names the client, and leads to no design. */
export function reviewedDesign(
  row: Reviewed,
  cards: readonly Readonly<Card>[],
  slug: string,
): { designCardId: string; designTitle: string } {
  const card = reviewedCard(row, cards);
  if (card) return { designCardId: card.id, designTitle: cardDesign(card).title };
  const { design_card_id: asked, page_url } = row;
  const client = clientSlugOfPreviewUrl(page_url ?? "");
  return {
    designCardId: asked && isLiveSiteRequest(asked) ? asked : "",
    designTitle: client ? clientName(client) : slug,
  };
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

/** A preview and its review page can have different hosts. */
function isPageOf(previewUrl: string | undefined, pageUrl: string | null | undefined): boolean {
  if (!previewUrl || !pageUrl || !URL.canParse(previewUrl) || !URL.canParse(pageUrl)) return false;
  const [preview, page] = [new URL(previewUrl), new URL(pageUrl)];
  const path = withSlash(preview.pathname);
  // Older versions had a host of their own.
  return path === "/" ? preview.host === page.host : withSlash(page.pathname).startsWith(path);
}

const withSlash = (path: string) => (path.endsWith("/") ? path : `${path}/`);
