import type { Card, Column, Dependency } from "../../../common/records/board.js";
import { TRASH_COLUMN } from "../../../common/records/columns.js";

/** The fields of a new card. Missing ones get their defaults. */
export type CardInput = Partial<Card> & Pick<Card, "title" | "prompt" | "columnId" | "isolation" | "baseRef">;

export interface CardQuery {
  excludeColumns?: string[];
  /**
   * How many cards to return: the last updated ones of a column, or the last created ones of the whole board. Returns
   * all cards if this is missing or 0.
   */
  limit?: number;
}

/** The texts of a card that users write, maybe in several windows or on several machines at once. */
export type CardTexts = Partial<Pick<Card, "title" | "prompt" | "notes">>;

/**
 * One project's board, wherever it is kept.
 *
 * Callers may change the returned lists, but not the records in them: a local board returns the same frozen records
 * until its file changes. Change a card with `updateCard`.
 */
export interface BoardStore {
  readonly slug: string;
  /**
   * Whether this store refuses everything, because this machine has no token for the team cloud. Don't keep such a
   * store, because it still refuses everything after the user has signed in.
   */
  readonly signedOut?: true;
  getColumns(): Promise<Readonly<Column>[]>;
  addColumn(title: string, position: number): Promise<Readonly<Column>>;
  reorderColumns(columnIds: string[]): Promise<void>;
  removeColumn(columnId: string): Promise<void>;
  renameColumn(columnId: string, title: string): Promise<void>;
  /**
   * Requests with the same dedupe key create only one card, for example after a lost answer or from two machines at
   * once.
   */
  createCard(input: CardInput, dedupeKey?: string): Promise<Readonly<Card>>;
  getCards(columnId?: string, query?: CardQuery): Promise<Readonly<Card>[]>;
  getCard(cardId: string): Promise<Readonly<Card> | null>;
  moveCard(cardId: string, targetColumnId: string): Promise<void>;
  deleteCard(cardId: string): Promise<void>;
  updateCard(cardId: string, patch: Partial<Card>): Promise<Readonly<Card>>;
  /**
   * Changes the notes based on the stored ones, without losing what others write at the same time. `change` may run
   * more than once.
   */
  changeNotes(cardId: string, change: (notes: string) => string): Promise<Readonly<Card>>;
  /** Like `changeNotes`, but for all texts that users write in a card. */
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
 * Checks whether an earlier attempt has created this card from the same input. A card in the trash doesn't count,
 * because the user now wants a new one. With a dedupe key, it is enough if either the title or the prompt is the same,
 * because the card's id already matches the key.
 */
export function isMadeOf(
  card: Readonly<Card>,
  { title, prompt, columnId }: Pick<Card, "title" | "prompt"> & Partial<Pick<Card, "columnId">>,
  dedupeKey: string | undefined,
): boolean {
  const same = [card.title === title, card.prompt === prompt];
  const isSame = dedupeKey === undefined ? same.every(Boolean) : same.some(Boolean);
  return isSame && (card.columnId !== TRASH_COLUMN || columnId === TRASH_COLUMN);
}

/** Changes of a card's fields, except its column. To move a card, use the functions in `server/agents/cards/`. */
export type CardChanges = Partial<Card> & { columnId?: never; trashedAt?: never };

/**
 * A board without the methods that create, move or remove cards. Use the functions in `server/agents/cards/` for that,
 * because they also do everything that follows from it.
 */
export interface ProjectBoard
  extends Omit<
    BoardStore,
    "createCard" | "moveCard" | "trashCard" | "deleteCard" | "emptyTrash" | "removeColumn" | "updateCard"
  > {
  updateCard(cardId: string, patch: CardChanges): Promise<Readonly<Card>>;
}
