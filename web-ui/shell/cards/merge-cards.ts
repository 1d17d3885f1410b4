import { replaceEqualDeep } from "@tanstack/react-query";
import { DONE_COLUMN } from "../../../common/records/columns.js";

/** As much of a card as its place needs. */
export interface PlacedCard {
  id: string;
  columnId: string;
  createdAt: string;
  updatedAt: string;
}

/** What the user did to a list that the server has not answered with yet. */
export type CardChange<Card extends PlacedCard = PlacedCard> =
  /** The card as it was: for a moment it may be in none of the fetched lists. */
  | { kind: "move"; card: Card; toColumnId: string }
  | { kind: "order"; columnId: string; cardIds: readonly string[] };

/** A poll's answer, in which every card that is still the same is the very same object, wherever it stands by now. */
export function shareCards<Card extends { id: string }>(
  before: readonly Card[] | undefined,
  after: readonly Card[],
): readonly Card[] {
  if (!before) return after;
  const known = new Map(before.map((card) => [card.id, card]));
  const shared = after.map((card) => replaceEqualDeep(known.get(card.id), card));
  return shared.length === before.length && shared.every((card, at) => card === before[at]) ? before : shared;
}

/**
 * Two lists that are polled at different times, as one. A card that changed sides between them is in both or in an
 * older state in one: it counts once, as it was changed last.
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

/** The list as the user left it, whatever the server says meanwhile. */
export function layOver<Card extends PlacedCard>(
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
  // The store leaves a moved card at its place among all cards, and so must this: the next poll would shift it.
  if (isAmongActive && toColumnId !== DONE_COLUMN) return cards.with(at, card);
  const others = at < 0 ? cards : cards.toSpliced(at, 1);
  return others.toSpliced(newPlace(others, card), 0, card);
}

/** Done cards stand newest first. Among the others, where a card from Done belongs is told best by its age. */
function newPlace(cards: readonly PlacedCard[], { columnId, createdAt }: PlacedCard): number {
  const isBehind = (other: PlacedCard) =>
    other.columnId === DONE_COLUMN || (columnId !== DONE_COLUMN && other.createdAt > createdAt);
  const place = cards.findIndex(isBehind);
  return place < 0 ? cards.length : place;
}

/** As the store does it: the named cards first, then those that came to the column since. */
function withOrder<Card extends PlacedCard>(
  cards: readonly Card[],
  { columnId, cardIds }: { columnId: string; cardIds: readonly string[] },
): readonly Card[] {
  const places = new Map(cardIds.map((id, place) => [id, place]));
  const placeOf = ({ id }: Card) => places.get(id) ?? cardIds.length;
  const ordered = cards.filter((card) => card.columnId === columnId).sort((a, b) => placeOf(a) - placeOf(b));
  let next = 0;
  return cards.map((card) => (card.columnId === columnId ? (ordered[next++] ?? card) : card));
}
