import type { Board, Card } from "../../../common/records/board.js";
import { isInProgress, TRASH_COLUMN } from "../../../common/records/columns.js";
import { slugify } from "../../../common/slug.js";
import type { CardQuery } from "./board-store.js";

/**
 * Returns an id that no column has yet. Never "trash", because the cards in the trash would appear in a column with
 * that id.
 */
export function freeColumnId(title: string, columns: readonly { id: string }[]): string {
  const wanted = slugify(title) || "column";
  const taken = new Set([TRASH_COLUMN, ...columns.map((column) => column.id)]);
  let id = wanted;
  for (let number = 2; taken.has(id); number++) id = `${wanted}-${number}`;
  return id;
}

/** Moves a card to another column and updates its time In Progress. */
export function putInColumn(card: Card, columnId: string, now: Date): void {
  const wasInProgress = isInProgress(card.columnId);
  const willBeInProgress = isInProgress(columnId);
  if (wasInProgress && !willBeInProgress && typeof card.inProgressSince === "number") {
    card.totalTimeMs = (card.totalTimeMs ?? 0) + Math.max(0, now.getTime() - card.inProgressSince);
    card.inProgressSince = null;
  }
  // Also start the time if the card is already in this column, because a card that was created there has no start time
  // yet.
  if (willBeInProgress) card.inProgressSince ??= now.getTime();
  card.columnId = columnId;
  if (columnId !== TRASH_COLUMN) card.trashedAt = null;
  card.updatedAt = now.toISOString();
}

export function putInTrash(card: Card, now: Date): void {
  putInColumn(card, TRASH_COLUMN, now);
  card.trashedAt = now.getTime();
}

/**
 * Removes cards and their dependencies, because a deleted card never reaches Done and would block other cards forever.
 */
export function removeCards(board: Board, isRemoved: (card: Card) => boolean): void {
  const gone = new Set(board.cards.filter(isRemoved).map((card) => card.id));
  board.cards = board.cards.filter((card) => !gone.has(card.id));
  board.dependencies = board.dependencies.filter(({ from, to }) => !gone.has(from) && !gone.has(to));
}

/**
 * Returns all cards, with those of one column in a new order: first those in `cardIds`, in that order, then the others
 * as before.
 */
export function orderColumn(cards: readonly Card[], columnId: string, cardIds: readonly string[]): Card[] {
  const positions = new Map(cardIds.map((id, position) => [id, position]));
  const placeOf = (card: Card) => positions.get(card.id) ?? cardIds.length;
  const ordered = cards.filter((card) => card.columnId === columnId).sort((a, b) => placeOf(a) - placeOf(b));
  return [...cards.filter((card) => card.columnId !== columnId), ...ordered];
}

export function selectCards(
  cards: readonly Card[],
  columnId: string | undefined,
  { excludeColumns = [], limit = 0 }: CardQuery,
): Card[] {
  const chosen = cards.filter(
    (card) =>
      (columnId === undefined || card.columnId === columnId) && !excludeColumns.includes(card.columnId),
  );
  if (!(limit > 0)) return chosen;
  // In a single column, return the last updated cards. Otherwise a card that took months would be missing from Done.
  const time = columnId === undefined ? "createdAt" : "updatedAt";
  return chosen.sort((a, b) => compare(b[time], a[time]) || compare(a.id, b.id)).slice(0, Math.floor(limit));
}

function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}
