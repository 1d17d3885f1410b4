import type { Card } from "../../../../common/records/board.js";
import { cardRequest, reviewNotes } from "../../../../common/reviews/card-request.js";
import { withoutTrailingSlashes } from "../../../../common/without-end.js";
import { createCard } from "../../../agents/cards/create-card.js";
import type { AgentsContext } from "../../../agents/context.js";
import { cloudReviewFiles } from "../../../agents/session/context-files/review-files.js";
import { addressPart } from "../../../lib/plain-name.js";
import type { ProjectBoard } from "../../../store/board/board-store.js";
import { readOwnCards } from "../../../store/board/read-own-cards.js";
import { aList, anObject, NOTHING } from "../../../store/cloud/answer-shapes.js";
import { askCloud } from "../../../store/cloud/ask-cloud.js";
import { isRefusal } from "../../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../../store/context.js";
import { designCardSettings } from "../design-card-settings.js";
import { ensureFeedbackColumn } from "../feedback-column.js";
import { publishedPages } from "../published-design.js";
import { FeedbackClaims } from "./claim-notes.js";
import {
  type Feedback,
  type FeedbackCard,
  feedbackSchema,
  importReviewFeedback,
} from "./import-review-feedback.js";
import { createOwnPublishCheck, reviewedCard, reviewedDesign } from "./reviewed-design.js";

const REQUEST_LIMIT_MS = 20_000;
/**
 * Matches the titles of cards that were created from reviews. Some clouds list cards without their notes, so only the
 * title shows which cards have to be read in full.
 */
const FEEDBACK_TITLE = / submitted \d+ changes?: /;

interface ImportContext {
  ctx: AgentsContext;
  project: { slug: string };
  /** Aborts when the server starts to stop. */
  signal: AbortSignal;
}

/** Creates cards from the reviews that clients gave of a project's designs. */
export async function importProjectFeedback({
  ctx,
  project: { slug },
  signal,
}: ImportContext): Promise<void> {
  const cloud = ctx.getCloudConfig();
  if (!cloud) return;
  const feedback = feedbackClient(cloud, slug);
  const rows = await feedback.list();
  if (!rows) return;
  const claims = new FeedbackClaims(slug, cloud);
  await claims.keep(rows.map(({ id }) => id));
  // Do nothing if the project's own board can't be reached. This machine then has only an old board, on which nobody
  // would find a new card.
  const cards = rows.length > 0 ? await readOwnCards(ctx, slug) : null;
  if (!cards) return;
  const board = await ctx.getBoardManager(slug);
  // If the board isn't shared, check who published the design, because it may be on a colleague's board.
  const isShared = (await ctx.registry.get(slug))?.cloudSynced === true;
  const isPublishedHere = isShared ? null : await createOwnPublishCheck(ctx.config, cloud);
  const isOurs = (row: Feedback) =>
    !isPublishedHere || reviewedCard(row, cards) !== undefined || isPublishedHere(row);
  await importReviewFeedback({
    screenshotBaseUrl: `${withoutTrailingSlashes(cloud.workersUrl)}/api/review-screenshot/`,
    fetchUnconsumed: async () => rows,
    hasCardForFeedback: (id) => hasCardFor(board, id),
    // Once the claim is granted, nothing may keep the card from being created, because the cloud grants each claim only
    // once.
    async claim(id) {
      signal.throwIfAborted();
      const row = rows.find((one) => one.id === id);
      if (row && !isOurs(row) && !(await claims.isLeftOver(id))) return false;
      return claims.claim(id, () => feedback.claim(id));
    },
    resolveDesign: (row) => reviewedDesign(row, cards, slug, () => publishedPages(ctx, slug, row)),
    fetchFiles: (ids) => cloudReviewFiles(cloud).listFiles(ids),
    ensureColumn: () => ensureFeedbackColumn(board),
    createCard: (card) => createFeedbackCard(ctx, board, card),
    async markConsumed(id) {
      signal.throwIfAborted();
      await feedback.consume(id);
    },
  });
}

async function hasCardFor(board: ProjectBoard, feedbackId: string): Promise<boolean> {
  const isOurs = (card: Pick<Card, "notes">) => cardRequest(card)?.id === feedbackId;
  const cards = await board.getCards();
  if (cards.some(isOurs)) return true;
  for (const { id } of cards.filter(({ notes, title }) => !notes && FEEDBACK_TITLE.test(title))) {
    const card = await board.getCard(id);
    if (card && isOurs(card)) return true;
  }
  return false;
}

async function createFeedbackCard(
  ctx: AgentsContext,
  board: ProjectBoard,
  { columnId, title, prompt, review, pages }: FeedbackCard,
): Promise<void> {
  await createCard(ctx, {
    slug: board.slug,
    origin: "review",
    // With this key, a repeated request finds the existing card instead of creating a second one. Requests are repeated
    // if an attempt was interrupted, or if two machines take over a review at the same time.
    wish: `review ${review.id}`,
    card: {
      columnId,
      title,
      prompt,
      notes: reviewNotes(review),
      autoReview: false,
      ...(pages ?? (await designCardSettings(review.designLink?.designCardId ?? "", board))),
    },
  });
}

/** Returns the functions for clients' reviews in the team cloud. */
function feedbackClient(cloud: CloudAccess, slug: string) {
  const path = `/api/review/${addressPart(slug)}/feedback`;
  const silenceMs = REQUEST_LIMIT_MS;
  return {
    /** Null if the cloud refuses, for example because it has no reviews. */
    async list(): Promise<Feedback[] | null> {
      const rows = await askCloud(cloud, `${path}?unconsumed=1`, aList(), { silenceMs }).catch(nullIfRefused);
      return rows?.flatMap((row) => feedbackSchema.safeParse(row).data ?? []) ?? null;
    },
    async claim(id: string): Promise<boolean> {
      const request = { method: "POST", silenceMs };
      try {
        return (
          (await askCloud(cloud, `${path}/${addressPart(id)}/claim`, anObject(), request)).claimed === true
        );
      } catch (error) {
        if (!isRefusal(error) || error.mayHaveHappened) throw error;
        // An older cloud has no claims, so every machine may take every review.
        return error.status === 404 && error.reason !== "Feedback not found";
      }
    },
    consume(id: string): Promise<void> {
      const request = { method: "POST", silenceMs };
      return askCloud(cloud, `${path}/${addressPart(id)}/consume`, NOTHING, request);
    },
  };
}

function nullIfRefused(error: unknown): null {
  if (isRefusal(error)) return null;
  throw error;
}
