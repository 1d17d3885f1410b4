import type { Card, Column, Dependency } from "../../../common/records/board.js";

/** What a new card is made from; everything else is set afterwards with `updateCard`. */
export type CardInput = Pick<Card, "title" | "prompt" | "columnId" | "isolation" | "baseRef"> &
  Partial<
    Pick<
      Card,
      | "autoReview"
      | "autoCommit"
      | "autoComplete"
      | "dangerouslySkipPermissions"
      | "effort"
      | "model"
      | "agent"
      | "skills"
      | "tools"
      | "addDirs"
      | "chipId"
      | "repos"
      | "repoBaseRefs"
      | "preCommands"
      | "mcps"
      | "assignee"
      | "tags"
      | "teamworkTicketId"
      | "teamworkTicketTitle"
      | "primaryAssigneeUserId"
      | "primaryAssigneeName"
      | "primaryAssigneeSub"
      | "sourceEmail"
      | "linkedTask"
    >
  >;

export interface CardQuery {
  excludeColumns?: string[];
  limit?: number;
}

/** One project's board, wherever it is kept. */
export interface BoardStore {
  /** The project's slug. */
  readonly slug: string;
  getColumns(): Promise<Column[]>;
  addColumn(title: string, position: number): Promise<Column>;
  reorderColumns(columnIds: string[]): Promise<void>;
  removeColumn(columnId: string): Promise<void>;
  renameColumn(columnId: string, title: string): Promise<void>;
  createCard(input: CardInput): Promise<Card>;
  getCards(columnId?: string, query?: CardQuery): Promise<Card[]>;
  getCard(cardId: string): Promise<Card | null>;
  moveCard(cardId: string, targetColumnId: string): Promise<void>;
  deleteCard(cardId: string): Promise<void>;
  updateCard(cardId: string, patch: Partial<Card>): Promise<Card>;
  reorderCards(columnId: string, cardIds: string[]): Promise<void>;
  trashCard(cardId: string): Promise<void>;
  emptyTrash(): Promise<void>;
  getDependencies(): Promise<Dependency[]>;
  addDependency(from: string, to: string): Promise<void>;
  removeDependency(from: string, to: string): Promise<void>;
  hasUnmetDependencies(cardId: string): Promise<boolean>;
}
