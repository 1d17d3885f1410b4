import type { Card, Column, Dependency } from "../../../common/records/board.js";
import { TRASH_COLUMN } from "../../../common/records/columns.js";

/** What a new card is made from, whole. What it leaves open has its default. */
export type CardInput = Partial<Card> & Pick<Card, "title" | "prompt" | "columnId" | "isolation" | "baseRef">;

export interface CardQuery {
  excludeColumns?: string[];
  /** With a column: the cards updated last. Without one: those created last. Newest first. */
  limit?: number;
}

/** What people write in a card, each in windows and on machines of their own. */
export type CardTexts = Partial<Pick<Card, "title" | "prompt" | "notes">>;

/**
 * One project's board, wherever it is kept.
 *
 * Lists belong to the caller, the records in them don't: a local board hands out the same frozen records until
 * its file changes, without a copy. Change a card with `updateCard`.
 */
export interface BoardStore {
  /** The project's slug. */
  readonly slug: string;
  /** Set while the board can't be reached for want of a token. Don't keep such a store: it never recovers. */
  readonly signedOut?: true;
  getColumns(): Promise<Readonly<Column>[]>;
  addColumn(title: string, position: number): Promise<Readonly<Column>>;
  reorderColumns(columnIds: string[]): Promise<void>;
  removeColumn(columnId: string): Promise<void>;
  renameColumn(columnId: string, title: string): Promise<void>;
  /** The same wish makes one card, however often it is sent: after a lost answer, or by two machines at once. */
  createCard(input: CardInput, wish?: string): Promise<Readonly<Card>>;
  getCards(columnId?: string, query?: CardQuery): Promise<Readonly<Card>[]>;
  getCard(cardId: string): Promise<Readonly<Card> | null>;
  moveCard(cardId: string, targetColumnId: string): Promise<void>;
  deleteCard(cardId: string): Promise<void>;
  updateCard(cardId: string, patch: Partial<Card>): Promise<Readonly<Card>>;
  /** For notes that depend on the stored ones: nobody else can change them in between. May run twice. */
  changeNotes(cardId: string, change: (notes: string) => string): Promise<Readonly<Card>>;
  /** The same for all that people write in a card. */
  changeTexts(cardId: string, change: (card: Readonly<Card>) => Promise<CardTexts>): Promise<Readonly<Card>>;
  reorderCards(columnId: string, cardIds: string[]): Promise<void>;
  trashCard(cardId: string): Promise<void>;
  emptyTrash(): Promise<void>;
  getDependencies(): Promise<Readonly<Dependency>[]>;
  addDependency(from: string, to: string): Promise<void>;
  removeDependency(from: string, to: string): Promise<void>;
  hasUnmetDependencies(cardId: string): Promise<boolean>;
}

/**
 * Whether a card is the one that an earlier try has made of the same input. Who has thrown it away wants another. The id
 * of a wish says nearly as much, so that somebody can have changed one of its texts since.
 */
export function isMadeOf(
  card: Readonly<Card>,
  { title, prompt, columnId }: Pick<Card, "title" | "prompt"> & Partial<Pick<Card, "columnId">>,
  wish: string | undefined,
): boolean {
  const same = [card.title === title, card.prompt === prompt];
  const isSame = wish === undefined ? same.every(Boolean) : same.some(Boolean);
  return isSame && (card.columnId !== TRASH_COLUMN || columnId === TRASH_COLUMN);
}

/** A column is no field like the others: whoever puts a card elsewhere goes through the doors. */
export type CardChanges = Partial<Card> & { columnId?: never; trashedAt?: never };

/**
 * A board as everybody gets it. Cards are made, moved and removed by the doors in `server/agents/cards/`, which do all
 * that follows from it.
 */
export interface ProjectBoard
  extends Omit<
    BoardStore,
    "createCard" | "moveCard" | "trashCard" | "deleteCard" | "emptyTrash" | "removeColumn" | "updateCard"
  > {
  updateCard(cardId: string, patch: CardChanges): Promise<Readonly<Card>>;
}
