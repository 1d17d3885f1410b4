import { DONE_COLUMN, isInProgress, REVIEW_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import type { Tone } from "../../kit/tone.js";
import { cardMatchesMe, cardOwnerName, isMeKnown, type Me, type OwnedCard } from "../../shell/card-owner.js";

/** The part of a card that the rail needs. */
export interface RailCard extends OwnedCard {
  id: string;
  columnId: string;
}

export interface RailSection<Card> {
  id: string;
  title: string;
  cards: Card[];
}

/** Returns the colour for a column. Null for a column that says nothing about the state of the work. */
export function railColumnTone(columnId: string): Tone | null {
  if (isInProgress(columnId)) return "running";
  if (columnId === REVIEW_COLUMN) return "review";
  if (columnId === DONE_COLUMN) return "done";
  return columnId === TRASH_COLUMN ? "blocked" : null;
}

export type Ownership = "mine" | "other" | "unassigned";

export function cardOwnership(card: OwnedCard, me: Me): Ownership {
  if (cardOwnerName(card) === null) return "unassigned";
  return cardMatchesMe(card, me) ? "mine" : "other";
}

interface Column {
  id: string;
  title: string;
  position: number;
}

/** Returns the board's columns with their cards. The trash comes last, and only if it isn't empty. */
export function railSections<Card extends RailCard>(
  columns: readonly Column[],
  cards: readonly Card[],
): RailSection<Card>[] {
  const section = ({ id, title }: Omit<Column, "position">) => ({
    id,
    title,
    cards: cards.filter((card) => card.columnId === id),
  });
  const trash = section({ id: TRASH_COLUMN, title: "Trash" });
  const shown = columns.toSorted((a, b) => a.position - b.position).map(section);
  return trash.cards.length > 0 ? [...shown, trash] : shown;
}

/**
 * Returns the cards that pass the filter. The open card always does. If it isn't known who the user is, all cards do.
 */
export function visibleCards<Card extends RailCard>(
  cards: readonly Card[],
  isMineOnly: boolean,
  me: Me,
  activeId: string,
): readonly Card[] {
  if (!isMineOnly || !isMeKnown(me)) return cards;
  return cards.filter((card) => card.id === activeId || cardMatchesMe(card, me));
}

/**
 * Whether a section is open. If the user hasn't opened or closed it, only "In Progress" and the open card's column are.
 */
export function isSectionOpen(
  id: string,
  openSections: Readonly<Record<string, boolean>>,
  activeColumn: string | undefined,
): boolean {
  return Object.hasOwn(openSections, id)
    ? openSections[id] === true
    : isInProgress(id) || id === activeColumn;
}
