import type { Card } from "../../../common/records/board.js";
import { TRASH_COLUMN } from "../../../common/records/columns.js";
import { cardRequest, threadNotes } from "../../../common/reviews/card-request.js";
import { trashCard } from "../../agents/cards/trash-card.js";
import type { AgentsContext } from "../../agents/context.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import type { CardText } from "./card-texts.js";
import type { ReviewedVersion } from "./review-cloud.js";

export interface ReviewThreads extends ReviewedVersion {
  clientSlug: string;
  threadIds: readonly string[];
}

/** The same for the same threads, whatever their order. */
export function threadsKey(threadIds: readonly string[]): string {
  return [...threadIds].sort().join(",");
}

/** Null for a card that was not made from threads. */
function keyOfCard(card: Pick<Card, "notes">): string | null {
  const request = cardRequest(card);
  return request && !request.isReview ? threadsKey(request.threadIds) : null;
}

interface Wanted {
  threads: ReviewThreads;
  text: CardText;
}

/**
 * The card that was made from these threads. Some boards list cards without their notes, and a server that was killed
 * may have left a card without any: it gets them now.
 */
export async function findFeedbackCard(
  board: ProjectBoard,
  listed: readonly Readonly<Card>[],
  { threads, text }: Wanted,
): Promise<string | null> {
  const key = threadsKey(threads.threadIds);
  const cards = listed.filter(({ columnId }) => columnId !== TRASH_COLUMN);
  const known = cards.find((card) => keyOfCard(card) === key);
  if (known) return known.id;
  const hasWords = ({ prompt }: Readonly<Card>) => prompt.includes(text.body);
  for (const { id } of cards.filter((card) => !card.notes && (card.title === text.title || hasWords(card)))) {
    const card = await board.getCard(id);
    if (!card || card.columnId === TRASH_COLUMN) continue;
    if (keyOfCard(card) === key) return id;
    if (card.notes || !hasWords(card)) continue;
    await board.updateCard(id, { notes: threadNotes(threads) });
    return id;
  }
  return null;
}

/** Takes away what a killed server has left of a site's card: it never got its words, and can't be worked on. */
export async function trashHalfMadeCards(
  ctx: AgentsContext,
  board: ProjectBoard,
  listed: readonly Readonly<Card>[],
  { title }: CardText,
): Promise<void> {
  const isLeft = (card: Readonly<Card>) =>
    card.title === title && !card.notes && !card.siteId && card.columnId !== TRASH_COLUMN;
  for (const { id } of listed.filter(isLeft)) {
    const card = await board.getCard(id);
    if (card && isLeft(card)) await trashCard(ctx, { slug: board.slug, cardId: id });
  }
}
