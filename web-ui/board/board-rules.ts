import { BACKLOG_COLUMN, DONE_COLUMN, isInProgress, TRASH_COLUMN } from "../../common/records/columns.js";
import type { ListedCard } from "../shell/cards/types.js";
import type { Column, Dependency } from "./board-records.js";

export function inOrder(columns: readonly Column[]): Column[] {
  return columns.toSorted((a, b) => a.position - b.position);
}

function isGate({ gateType }: Column): boolean {
  return gateType === "review";
}

/**
 * Whether the user may drag a card from one column to another. No card can skip the review column. The trash isn't part
 * of the order, so that rule doesn't apply to it.
 */
export function canMoveCard(columns: readonly Column[], from: string, to: string): boolean {
  if (from === TRASH_COLUMN || to === TRASH_COLUMN) return true;
  const ordered = inOrder(columns);
  const gate = ordered.findIndex(isGate);
  const positionOf = (id: string) => ordered.findIndex((column) => column.id === id);
  return gate === -1 || positionOf(from) >= gate || positionOf(to) <= gate;
}

/** Whether the columns may have this order. Work in progress must come before its review. */
export function canOrderColumns(columns: readonly Column[], ids: readonly string[]): boolean {
  const working = ids.findIndex(isInProgress);
  const gate = ids.indexOf(columns.find(isGate)?.id ?? "");
  return working === -1 || gate === -1 || working < gate;
}

/**
 * Returns the title of the first card that blocks each waiting card, by the waiting card's id. Ignores cards that are
 * done, in the trash or not shown on the board.
 */
export function findBlockers(
  dependencies: readonly Dependency[],
  shown: readonly ListedCard[],
): ReadonlyMap<string, string> {
  const open = new Map(
    shown
      .filter(({ columnId }) => columnId !== DONE_COLUMN && columnId !== TRASH_COLUMN)
      .map((card) => [card.id, card]),
  );
  const blockers = new Map<string, string>();
  for (const { from, to } of dependencies) {
    const blocker = open.get(from);
    if (blocker && !blockers.has(to)) blockers.set(to, blocker.title || blocker.id);
  }
  return blockers;
}

const NO_CARDS: readonly ListedCard[] = [];

/**
 * Returns a function that lists the cards of a column. While the user is asked for a card's time, the card stays in
 * review, whatever the server says. A card whose column no longer exists is in the backlog.
 */
export function placeCards(
  cards: readonly ListedCard[],
  columns: readonly Column[],
  completing: ReadonlySet<string>,
): (columnId: string) => readonly ListedCard[] {
  const gates = columns.filter(isGate).map(({ id }) => id);
  const known = new Set([TRASH_COLUMN, ...columns.map(({ id }) => id)]);
  const columnOf = ({ columnId }: ListedCard) => {
    if (known.has(columnId)) return columnId;
    return (isInProgress(columnId) && columns.find(({ id }) => isInProgress(id))?.id) || BACKLOG_COLUMN;
  };
  const placed = new Map<string, ListedCard[]>();
  for (const card of cards) {
    for (const id of completing.has(card.id) && gates.length > 0 ? gates : [columnOf(card)]) {
      const list = placed.get(id);
      if (list) list.push(card);
      else placed.set(id, [card]);
    }
  }
  return (columnId) => placed.get(columnId) ?? NO_CARDS;
}

/** Caches the text to search in each card, because prompts are long and every key press searches them all. */
const searched = new WeakMap<ListedCard, string>();

export function findCards(cards: readonly ListedCard[], search: string): readonly ListedCard[] {
  const wanted = search.trim().toLowerCase().normalize();
  return wanted === "" ? cards : cards.filter((card) => searchedText(card).includes(wanted));
}

function searchedText(card: ListedCard): string {
  const known = searched.get(card);
  if (known !== undefined) return known;
  // `normalize` joins letters and accents, because texts that were copied from file names on a Mac have them as
  // separate characters.
  const text = `${card.id}\n${card.title}\n${card.prompt}`.toLowerCase().normalize();
  searched.set(card, text);
  return text;
}

/** How many done cards are shown before the user asks for more. */
export const SHOWN_DONE_CARDS = 25;

export function newestCards(cards: readonly ListedCard[]): readonly ListedCard[] {
  const timeOf = ({ updatedAt }: ListedCard) => Date.parse(updatedAt) || 0;
  return cards.toSorted((a, b) => timeOf(b) - timeOf(a)).slice(0, SHOWN_DONE_CARDS);
}
