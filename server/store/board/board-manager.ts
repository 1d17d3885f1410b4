import type { Board, Card, Column, Dependency } from "../../../common/records/board.js";
import { DONE_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { type FileSignature, signatureOf } from "../../lib/atomic-write.js";
import { type FileState, readJsonFile, readStateFile, UNCHANGED } from "../json-file.js";
import { getProjectBoardPath, getProjectMetaPath } from "../paths.js";
import { updateProjectFile } from "../projects/project-file.js";
import { asStored, frozen } from "../state-cache.js";
import {
  freeColumnId,
  orderColumn,
  putInColumn,
  putInTrash,
  removeCards,
  selectCards,
} from "./board-edits.js";
import { boardFrom } from "./board-file.js";
import type { BoardStore, CardInput, CardQuery, CardTexts } from "./board-store.js";
import { cardIdDrawer, drawCardId, findCreatedCard } from "./draw-card-id.js";
import { newCard } from "./new-card.js";

type Edited = undefined | typeof UNCHANGED;

/** Keeps a project's board in its `board.json`. Other processes may change the same file. */
export class BoardManager implements BoardStore {
  readonly slug: string;
  private readonly path: string;
  /**
   * The board as last read, frozen, with the file's signature at that time. The board is a promise, so that polls share
   * one read.
   */
  private known: { signature: FileSignature; board: Promise<Board> } | undefined;

  constructor(slug: string) {
    this.slug = slug;
    this.path = getProjectBoardPath(slug);
  }

  async readBoard(): Promise<Board> {
    const board = await this.current();
    return {
      ...board,
      columns: [...board.columns],
      dependencies: [...board.dependencies],
      cards: [...board.cards],
    };
  }

  /** Replaces the whole board, including what other processes have changed. The other methods keep such changes. */
  async writeBoard(board: Board): Promise<void> {
    const copy = structuredClone(board);
    await this.change((present) => {
      Object.assign(present, copy);
    });
  }

  async getColumns(): Promise<Readonly<Column>[]> {
    const { columns } = await this.current();
    return [...columns].sort((a, b) => a.position - b.position);
  }

  async addColumn(title: string, position: number): Promise<Readonly<Column>> {
    const column: Column = { id: "", title, locked: false, gateType: null, position };
    await this.change(({ columns }) => {
      column.id = freeColumnId(title, columns);
      for (const other of columns) if (other.position >= position) other.position++;
      columns.push(column);
    });
    return column;
  }

  async reorderColumns(columnIds: string[]): Promise<void> {
    await this.change(({ columns }) => {
      for (const column of columns) {
        const position = columnIds.indexOf(column.id);
        if (position !== -1) column.position = position;
      }
    });
  }

  async removeColumn(columnId: string): Promise<void> {
    await this.change((board) => {
      if (!findUnlocked(board.columns, columnId)) return UNCHANGED;
      board.columns = board.columns.filter((column) => column.id !== columnId);
      // Move the cards to the trash, because they would be invisible without their column.
      const now = new Date();
      for (const card of board.cards) if (card.columnId === columnId) putInTrash(card, now);
    });
  }

  async renameColumn(columnId: string, title: string): Promise<void> {
    await this.change(({ columns }) => {
      const column = findUnlocked(columns, columnId);
      if (!column) return UNCHANGED;
      column.title = title;
    });
  }

  async createCard(input: CardInput, dedupeKey?: string): Promise<Readonly<Card>> {
    const made =
      dedupeKey === undefined ? undefined : findCreatedCard((await this.current()).cards, input, dedupeKey);
    if (made) return made;
    const card = newCard(await drawCardId(cardIdDrawer(dedupeKey)), input);
    let isTaken = false;
    await this.change(({ cards }) => {
      isTaken = cards.some(({ id }) => id === card.id);
      if (isTaken) return UNCHANGED;
      cards.push(card);
    });
    // If the id is taken, another request with the same key has just created the card. The next attempt finds it.
    return isTaken ? this.createCard(input, dedupeKey) : card;
  }

  async getCards(columnId?: string, query: CardQuery = {}): Promise<Readonly<Card>[]> {
    return selectCards((await this.current()).cards, columnId, query);
  }

  async getCard(cardId: string): Promise<Readonly<Card> | null> {
    return findCard(await this.current(), cardId) ?? null;
  }

  async moveCard(cardId: string, targetColumnId: string): Promise<void> {
    await this.change((board) => {
      const card = findCard(board, cardId);
      if (!card) return UNCHANGED;
      putInColumn(card, targetColumnId, new Date());
    });
  }

  async deleteCard(cardId: string): Promise<void> {
    await this.change((board) => {
      removeCards(board, (card) => card.id === cardId);
    });
  }

  updateCard(cardId: string, patch: Partial<Card>): Promise<Readonly<Card>> {
    return this.changeCard(cardId, () => patch);
  }

  changeNotes(cardId: string, change: (notes: string) => string): Promise<Readonly<Card>> {
    return this.changeCard(cardId, ({ notes }) => ({ notes: change(notes ?? "") }));
  }

  changeTexts(cardId: string, change: (card: Readonly<Card>) => Promise<CardTexts>): Promise<Readonly<Card>> {
    return this.changeCard(cardId, change);
  }

  /** Removes the mark `awaitsCloud` from cards that the team cloud now has. A card that has changed since keeps it. */
  async noteArrived(cards: readonly Readonly<Card>[]): Promise<void> {
    const sent = new Map(cards.map(({ id, updatedAt }) => [id, updatedAt]));
    await this.change((board) => {
      const arrived = board.cards.filter((card) => card.awaitsCloud && sent.get(card.id) === card.updatedAt);
      if (arrived.length === 0) return UNCHANGED;
      for (const card of arrived) delete card.awaitsCloud;
    });
  }

  async reorderCards(columnId: string, cardIds: string[]): Promise<void> {
    await this.change((board) => {
      board.cards = orderColumn(board.cards, columnId, cardIds);
    });
  }

  async trashCard(cardId: string): Promise<void> {
    await this.change((board) => {
      const card = findCard(board, cardId);
      if (!card) throw new Error(`Card ${cardId} not found`);
      putInTrash(card, new Date());
    });
  }

  async emptyTrash(): Promise<void> {
    await this.change((board) => {
      removeCards(board, (card) => card.columnId === TRASH_COLUMN);
    });
  }

  async getDependencies(): Promise<Readonly<Dependency>[]> {
    return [...(await this.current()).dependencies];
  }

  async addDependency(from: string, to: string): Promise<void> {
    await this.change((board) => {
      board.dependencies.push({ from, to });
      // Update the card's date, so that the dependency is sent to the team cloud later. Dependencies have no date of
      // their own, and only changed cards are marked to be sent.
      const waiting = findCard(board, to);
      if (waiting) waiting.updatedAt = new Date().toISOString();
    });
  }

  async removeDependency(from: string, to: string): Promise<void> {
    await this.change((board) => {
      board.dependencies = board.dependencies.filter((pair) => pair.from !== from || pair.to !== to);
    });
  }

  async hasUnmetDependencies(cardId: string): Promise<boolean> {
    const board = await this.current();
    return board.dependencies.some(
      ({ from, to }) => to === cardId && findCard(board, from)?.columnId !== DONE_COLUMN,
    );
  }

  private async changeCard(
    cardId: string,
    change: (card: Card) => Partial<Card> | Promise<Partial<Card>>,
  ): Promise<Readonly<Card>> {
    const changed = await this.change(async (board) => {
      const card = cardOf(board, cardId);
      const next = { ...card, ...(await change(card)), id: cardId, updatedAt: new Date().toISOString() };
      board.cards[board.cards.indexOf(card)] = asStored(next);
    });
    return cardOf(changed, cardId);
  }

  private async current(): Promise<Board> {
    const signature = await signatureOf(this.path).catch(() => null);
    if (signature === null) return this.shared(await readStateFile<Board>(this.path));
    if (this.known?.signature !== signature) {
      const board = readStateFile<Board>(this.path).then((state) => this.shared(state));
      const reading = { signature, board };
      this.known = reading;
      board.catch(() => {
        if (this.known === reading) this.known = undefined;
      });
    }
    return this.known.board;
  }

  /** `edit` may run again on a newer board if the file's lock was lost in the meantime. */
  private async change(edit: (board: Board) => Edited | Promise<Edited>): Promise<Board> {
    const state = await updateProjectFile<Board>(this.slug, this.path, async (stored) => {
      const board = boardFrom(stored, this.path);
      const before = new Map(board.cards.map(({ id, updatedAt }) => [id, updatedAt]));
      if ((await edit(board)) === UNCHANGED) return UNCHANGED;
      const changed = board.cards.filter(({ id, updatedAt }) => before.get(id) !== updatedAt);
      // A shared project only uses this board while the team cloud isn't available. Mark the changed cards, so that
      // they are sent to the cloud later.
      if (changed.length > 0 && (await isKeptInCloud(this.slug))) {
        for (const card of changed) card.awaitsCloud = true;
      }
      return board;
    });
    const board = this.shared(state);
    this.known = state.signature ? { signature: state.signature, board: Promise.resolve(board) } : undefined;
    return board;
  }

  /**
   * Freezes the board, so that all callers can share it without copies. Freezing takes a twentieth of the time of
   * parsing.
   */
  private shared({ value }: FileState<Board>): Board {
    return frozen(boardFrom(value, this.path));
  }
}

async function isKeptInCloud(slug: string): Promise<boolean> {
  const meta = await readJsonFile<ProjectMeta>(getProjectMetaPath(slug));
  return meta?.cloudSynced === true;
}

function findCard(board: Board, cardId: string): Card | undefined {
  return board.cards.find((card) => card.id === cardId);
}

function cardOf(board: Board, cardId: string): Card {
  const card = findCard(board, cardId);
  if (!card) throw new Error(`Card "${cardId}" not found`);
  return card;
}

function findUnlocked(columns: readonly Column[], columnId: string): Column | undefined {
  const column = columns.find(({ id }) => id === columnId);
  if (column?.locked) throw new Error(`Column "${columnId}" is locked`);
  return column;
}
