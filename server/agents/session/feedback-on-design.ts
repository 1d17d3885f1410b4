import { cardDesignLink } from "../../../common/design-link.js";
import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { isLiveSiteRequest } from "../../../common/reviews/live-site.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";

/**
 * The card of the design that a client's comment is about. A worktree of the comment's own would have no pages, and would
 * publish a second design; null for any other card.
 */
export function designToRevise(
  { repoPath }: Pick<ProjectMeta, "repoPath">,
  card: Pick<Card, "notes">,
): string | null {
  if (repoPath !== getDesignDnaRepoDir()) return null;
  const link = cardDesignLink(card);
  return link && !isLiveSiteRequest(link.designCardId) ? link.designCardId : null;
}
