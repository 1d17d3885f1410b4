import { BACKLOG_COLUMN, DONE_COLUMN, isInProgress, TRASH_COLUMN } from "../../common/records/columns.js";
import type { ListedCard } from "../shell/cards/types.js";
import type { Column, Dependency } from "./board-records.js";

export function inOrder(columns: readonly Column[]): Column[] {
  return columns.toSorted((a, b) => a.position - b.position);
}

function isGate({ gateType }: Column): boolean {
  return gateType === "review";
}

/** Nothing is dragged past the review. The trash is no stage, so it has no gate. */
export function mayMoveCard(columns: readonly Column[], from: string, to: string): boolean {
  if (from === TRASH_COLUMN || to === TRASH_COLUMN) return true;
  const ordered = inOrder(columns);
  const gate = ordered.findIndex(isGate);
  const place = (id: string) => ordered.findIndex((column) => column.id === id);
  return gate === -1 || place(from) >= gate || place(to) <= gate;
}

/** Work is reviewed after it was done. */
export function mayOrderColumns(columns: readonly Column[], ids: readonly string[]): boolean {
  const working = ids.findIndex(isInProgress);
  const gate = ids.indexOf(columns.find(isGate)?.id ?? "");
  return working === -1 || gate === -1 || working < gate;
}

/** What each waiting card waits for, by its id. A card that the board doesn't show blocks nothing here. */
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
 * Cards by column. One whose time is being asked for stays in review, whatever the server says by then; one whose column
 * is gone shows in the backlog.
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

/** Prompts are long, and every key asks all of them. */
const searched = new WeakMap<ListedCard, string>();

export function findCards(cards: readonly ListedCard[], search: string): readonly ListedCard[] {
  const wanted = search.trim().toLowerCase().normalize();
  return wanted === "" ? cards : cards.filter((card) => searchedText(card).includes(wanted));
}

function searchedText(card: ListedCard): string {
  const known = searched.get(card);
  if (known !== undefined) return known;
  // File names from a Mac have accents as separate characters.
  const text = `${card.id}\n${card.title}\n${card.prompt}`.toLowerCase().normalize();
  searched.set(card, text);
  return text;
}

/** How many done cards show before somebody asks for more. */
export const SHOWN_DONE_CARDS = 25;

export function newestCards(cards: readonly ListedCard[]): readonly ListedCard[] {
  const timeOf = ({ updatedAt }: ListedCard) => Date.parse(updatedAt) || 0;
  return cards.toSorted((a, b) => timeOf(b) - timeOf(a)).slice(0, SHOWN_DONE_CARDS);
}
