import type { Card } from "../../../common/records/board.js";
import type { DeployedSite } from "../../../common/records/deployed-site.js";
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { once } from "../../lib/once.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { readOwnCards } from "../../store/board/read-own-cards.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import type { SitesContext } from "../context.js";
import { deployedSites } from "../registry/deployed-sites.js";
import { ensureFeedbackColumn } from "./feedback-column.js";
import { commentsOf, type ReviewedVersion } from "./review-cloud.js";
import { listReviewSites } from "./review-sites.js";

/**
 * Reads what is needed to create cards from threads. If several threads are converted together, everything is read only
 * once.
 */
export interface Conversion {
  comments(version: ReviewedVersion): Promise<ReviewComment[]>;
  reviewSites(): ReturnType<typeof listReviewSites>;
  deployedSites(): Promise<DeployedSite[]>;
  cards(slug: string): Promise<readonly Readonly<Card>[]>;
  /** Returns the column for the new cards of a board. */
  column(board: ProjectBoard): Promise<string>;
}

export function openConversion(ctx: SitesContext): Conversion {
  const cloud = requireCloud(ctx);
  const versions = new Map<string, Promise<ReviewComment[]>>();
  const boards = new Map<string, Promise<readonly Readonly<Card>[]>>();
  const columns = new Map<string, Promise<string>>();
  return {
    comments({ projectSlug, designCardId, version }) {
      const key = JSON.stringify([projectSlug, designCardId, version]);
      const comments = versions.get(key) ?? commentsOf(cloud, { projectSlug, designCardId, version });
      versions.set(key, comments);
      return comments;
    },
    reviewSites: once(() => listReviewSites(cloud)),
    deployedSites: once(() => deployedSites(cloud).list()),
    cards(slug) {
      const cards = boards.get(slug) ?? cardsOf(ctx, slug);
      boards.set(slug, cards);
      return cards;
    },
    column(board) {
      const column = columns.get(board.slug) ?? ensureFeedbackColumn(board);
      columns.set(board.slug, column);
      return column;
    },
  };
}

/**
 * Returns a project's cards. Throws if the team's board can't be reached, because this machine then has only an old
 * copy, on which nobody would find a new card.
 */
async function cardsOf(ctx: SitesContext, slug: string): Promise<readonly Readonly<Card>[]> {
  const cards = await readOwnCards(ctx, slug);
  if (cards) return cards;
  const sentence = `The team board of ${slug} is out of reach, so no task was made. Check Settings → Connections → Voxbury, then try again.`;
  throw new RpcError("PRECONDITION_FAILED", sentence);
}
