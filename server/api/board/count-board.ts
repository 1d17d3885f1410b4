import type { Card } from "../../../common/records/board.js";
import { isClosed, isInProgress, REVIEW_COLUMN } from "../../../common/records/columns.js";

export interface CardOwner {
  primaryAssigneeUserId: number | string | null;
  primaryAssigneeName: string | null;
  primaryAssigneeSub: string | null;
  assignee: string | null;
}

export interface BoardCounts {
  inProgress: number;
  review: number;
  /** All cards that are neither done nor in the trash. */
  total: number;
  /**
   * The owners of the cards in progress, followed by those of the cards in review. There is one entry for each card.
   */
  activeOwners: CardOwner[];
}

export function countBoard(cards: readonly Readonly<Card>[]): BoardCounts {
  const inProgress: CardOwner[] = [];
  const review: CardOwner[] = [];
  let total = 0;
  for (const card of cards) {
    if (isInProgress(card.columnId)) inProgress.push(ownerOf(card));
    if (card.columnId === REVIEW_COLUMN) review.push(ownerOf(card));
    if (!isClosed(card.columnId)) total++;
  }
  return {
    inProgress: inProgress.length,
    review: review.length,
    total,
    activeOwners: [...inProgress, ...review],
  };
}

function ownerOf(card: Readonly<Card>): CardOwner {
  return {
    primaryAssigneeUserId: card.primaryAssigneeUserId ?? null,
    primaryAssigneeName: card.primaryAssigneeName ?? null,
    primaryAssigneeSub: card.primaryAssigneeSub ?? null,
    assignee: card.assignee ?? null,
  };
}
