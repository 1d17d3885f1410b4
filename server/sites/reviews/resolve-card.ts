import { cardDesignLink } from "../../../common/design-link.js";
import type { Card } from "../../../common/records/board.js";
import { cardRequest } from "../../../common/reviews/card-request.js";
import { isLiveSiteRequest } from "../../../common/reviews/live-site.js";
import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import { changeColumn } from "../../agents/cards/change-column.js";
import type { AgentsContext } from "../../agents/context.js";
import { errorMessage, logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { mapInParallel } from "../../store/trust/map-in-parallel.js";
import { recordFeedback } from "./record-feedback.js";
import { setCommentStatus } from "./review-cloud.js";

const REQUESTS_AT_ONCE = 4;

export interface ResolvedFeedback {
  columnId: string;
  /** Why the client's request is still open. */
  openRequest?: string;
}

/**
 * Closes a client's feedback: moves its card, closes the threads in the client's review, and records the feedback with
 * the design.
 */
export async function resolveFeedbackCard(
  ctx: AgentsContext,
  { slug, cardId }: { slug: string; cardId: string },
): Promise<ResolvedFeedback> {
  const board = await ctx.getBoardManager(slug);
  const columnId = await resolvedColumn(board);
  await changeColumn(ctx, { slug, cardId, toColumnId: columnId });

  const card = await board.getCard(cardId);
  const openRequest = card && (await resolveThreads(ctx, card));
  const project = await ctx.registry.get(slug);
  // This step comes last, because it throws if the user has to allow a folder first. Resolving the card again then
  // records the feedback.
  if (card && project?.name === DESIGN_DNA_PROJECT_NAME) {
    await recordCardFeedback(board, card).catch((error: unknown) => {
      if (error instanceof FolderNotTrustedError) throw error;
      logFailure("dna-git", "mutation record failed", error);
    });
  }
  return { columnId, ...(openRequest && { openRequest }) };
}

async function resolvedColumn(board: ProjectBoard): Promise<string> {
  const columns = await board.getColumns();
  const resolved = columns.find(({ title }) => title.toLowerCase() === "resolved");
  return (resolved ?? (await board.addColumn("Resolved", columns.length))).id;
}

async function recordCardFeedback(board: ProjectBoard, card: Readonly<Card>): Promise<void> {
  const link = cardDesignLink(card);
  // A request about a live site has no design.
  if (!link || isLiveSiteRequest(link.designCardId)) return;
  const design = await board.getCard(link.designCardId);
  if (!design) return;
  await recordFeedback(design, {
    id: cardRequest(card)?.id || card.id,
    body: card.prompt ?? "",
    version: link.version || (design.previewVersion ?? null),
  });
}

/**
 * Closes the threads of a card. Returns why one is still open; null if all are closed. A thread that was deleted counts
 * as closed.
 */
async function resolveThreads(ctx: AgentsContext, card: Readonly<Card>): Promise<string | null> {
  const threads = cardRequest(card)?.threadIds ?? [];
  let silence: string | null = null;
  const failures = await mapInParallel(threads, REQUESTS_AT_ONCE, async (id) => {
    if (silence !== null) return silence;
    try {
      await setCommentStatus(requireCloud(ctx), id, "resolved");
      return null;
    } catch (error) {
      if (error instanceof RpcError && error.code === "NOT_FOUND") return null;
      logFailure("review", `thread ${id} stays open`, error);
      if (error instanceof RpcError && error.code === "TIMEOUT") silence = error.message;
      return errorMessage(error);
    }
  });
  return failures.find((failure) => failure !== null) ?? null;
}
