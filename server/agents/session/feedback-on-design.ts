import { cardDesignLink } from "../../../common/design-link.js";
import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { isLiveSiteRequest } from "../../../common/reviews/live-site.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";

/**
 * Returns the id of the design's card that a client's comment is about. Null for any other card. If the comment's own
 * card got a worktree, that would have no pages and would publish a second design.
 */
export function designToRevise(
  { repoPath }: Pick<ProjectMeta, "repoPath">,
  card: Pick<Card, "notes">,
): string | null {
  if (repoPath !== getDesignDnaRepoDir()) return null;
  const link = cardDesignLink(card);
  return link && !isLiveSiteRequest(link.designCardId) ? link.designCardId : null;
}
