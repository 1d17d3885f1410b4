import { replaceEqualDeep } from "@tanstack/react-query";
import { DONE_COLUMN } from "../../../common/records/columns.js";

/** The fields of a card that decide its position. */
export interface PlacedCard {
  id: string;
  columnId: string;
  createdAt: string;
  updatedAt: string;
}

/** A change by the user that the loaded lists don't contain yet. */
export type CardChange<Card extends PlacedCard = PlacedCard> =
  /**
   * `card` is the card before the move. It is needed because for a moment, none of the loaded lists may contain the
   * card.
   */
  | { kind: "move"; card: Card; toColumnId: string }
  | { kind: "order"; columnId: string; cardIds: readonly string[] };

/**
 * Returns a poll's result, but reuses the old object of every card that hasn't changed, so that it doesn't render
 * again. Returns the old list if nothing has changed.
 */
export function reuseUnchangedCards<Card extends { id: string }>(
  before: readonly Card[] | undefined,
  after: readonly Card[],
): readonly Card[] {
  if (!before) return after;
  const known = new Map(before.map((card) => [card.id, card]));
  const shared = after.map((card) => replaceEqualDeep(known.get(card.id), card));
  return shared.length === before.length && shared.every((card, at) => card === before[at]) ? before : shared;
}

/**
 * Merges two lists that are polled at different times. A card that moved from one to the other may be in both, so only
 * its latest version is kept.
 */
export function mergeCards<Card extends PlacedCard>(
  active: readonly Card[] = [],
  done: readonly Card[] = [],
): Card[] {
  const newest = new Map<string, Card>();
  for (const card of [...active, ...done]) {
    const other = newest.get(card.id);
    if (!other || card.updatedAt > other.updatedAt) newest.set(card.id, card);
  }
  return [...active, ...done].filter((card) => newest.get(card.id) === card);
}

/** Applies the user's changes to a loaded list that may not contain them yet. */
export function applyCardChanges<Card extends PlacedCard>(
  cards: readonly Card[],
  changes: readonly CardChange<Card>[],
): readonly Card[] {
  return changes.reduce<readonly Card[]>(
    (list, change) => (change.kind === "move" ? withMove(list, change) : withOrder(list, change)),
    cards,
  );
}

function withMove<Card extends PlacedCard>(
  cards: readonly Card[],
  { card: before, toColumnId }: { card: Card; toColumnId: string },
): readonly Card[] {
  const at = cards.findIndex(({ id }) => id === before.id);
  const known = cards[at] ?? before;
  if (at >= 0 && known.columnId === toColumnId) return cards;
  const card = { ...known, columnId: toColumnId };
  const isAmongActive = at >= 0 && known.columnId !== DONE_COLUMN;
  // The server keeps a moved card's position among all cards. This does the same, otherwise the next poll would shift
  // the card.
  if (isAmongActive && toColumnId !== DONE_COLUMN) return cards.with(at, card);
  const others = at < 0 ? cards : cards.toSpliced(at, 1);
  return others.toSpliced(findInsertPosition(others, card), 0, card);
}

/** Returns where to insert a moved card. In Done, it comes first. Anywhere else, it is sorted in by its age. */
function findInsertPosition(cards: readonly PlacedCard[], { columnId, createdAt }: PlacedCard): number {
  const isBehind = (other: PlacedCard) =>
    other.columnId === DONE_COLUMN || (columnId !== DONE_COLUMN && other.createdAt > createdAt);
  const position = cards.findIndex(isBehind);
  return position < 0 ? cards.length : position;
}

/** Sorts a column like the server: first the cards in `cardIds`, then those that were added to the column since. */
function withOrder<Card extends PlacedCard>(
  cards: readonly Card[],
  { columnId, cardIds }: { columnId: string; cardIds: readonly string[] },
): readonly Card[] {
  const positions = new Map(cardIds.map((id, position) => [id, position]));
  const placeOf = ({ id }: Card) => positions.get(id) ?? cardIds.length;
  const ordered = cards.filter((card) => card.columnId === columnId).sort((a, b) => placeOf(a) - placeOf(b));
  let next = 0;
  return cards.map((card) => (card.columnId === columnId ? (ordered[next++] ?? card) : card));
}
