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

/** Returns the same key for the same threads, in any order. */
export function threadsKey(threadIds: readonly string[]): string {
  return [...threadIds].sort().join(",");
}

/** Returns the key of the threads from which a card was created. Null if it wasn't created from threads. */
function keyOfCard(card: Pick<Card, "notes">): string | null {
  const request = cardRequest(card);
  return request && !request.isReview ? threadsKey(request.threadIds) : null;
}

interface Wanted {
  threads: ReviewThreads;
  text: CardText;
}

/**
 * Returns the card that was created from these threads; null if there is none. Some boards list cards without their
 * notes, so those are read again. If a killed server left the card without notes, they are added now.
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

/**
 * Moves incomplete cards for a live site to the trash. A killed server has left them without their prompt, so nobody
 * can work on them.
 */
export async function trashIncompleteCards(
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
