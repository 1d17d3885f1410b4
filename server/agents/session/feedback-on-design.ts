import { cardDesignLink } from "../../../common/design-link.js";
import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { isLiveSiteRequest } from "../../../common/reviews/live-site.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";

/**
 * If a card is a client's comment on a design, returns the id of the design's card, because that one has the pages. An
 * agent for the comment's own card would find none and publish a second design. Null for any other card.
 */
export function designToRevise(
  { repoPath }: Pick<ProjectMeta, "repoPath">,
  card: Pick<Card, "notes">,
): string | null {
  if (repoPath !== getDesignDnaRepoDir()) return null;
  const link = cardDesignLink(card);
  return link && !isLiveSiteRequest(link.designCardId) ? link.designCardId : null;
}
