import { additionTo, hasNewLines } from "../../../common/note-additions.js";
import type { Card, Column, Dependency } from "../../../common/records/board.js";
import { DONE_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { logFailure } from "../../lib/log.js";
import { addressPart } from "../../lib/plain-name.js";
import { type MadeChange, RecheckedChanges } from "../../lib/rechecked-changes.js";
import { type AnswerShape, aList, anObject, anObjectOrNothing, NOTHING } from "../cloud/answer-shapes.js";
import { formatApiError } from "../cloud/api-error.js";
import { askCloud, CLOUD_SILENCE_LIMIT_MS, type CloudRequest } from "../cloud/ask-cloud.js";
import { type DescribeRefusal, isRefusal, mayHaveHappened, unreadableAnswer } from "../cloud/cloud-error.js";
import { makeOnce } from "../cloud/make-once.js";
import type { CloudAccess } from "../context.js";
import { freeColumnId } from "./board-edits.js";
import { type BoardStore, type CardInput, type CardQuery, type CardTexts, isMadeOf } from "./board-store.js";
import { isFilled, laterFields } from "./card-fields.js";
import { cardChangesBody, cardFromRow, columnFromRow, dependencyFromRow, newCardBody } from "./cloud-rows.js";
import { cardIdDrawer, drawCardId } from "./draw-card-id.js";
import { newCard } from "./new-card.js";
import { retryTransient } from "./retry-transient.js";

type Change = "POST" | "PUT" | "DELETE";

export interface CloudBoardTimes {
  silenceLimitMs: number;
  retryBaseMs: number;
}

/** Reads and changes a project's board in the team cloud. */
export class CloudBoardClient implements BoardStore {
  readonly slug: string;
  private readonly path: string;
  /**
   * The cloud's address and token. If the cloud refuses the token, `askCloud` replaces it with a newer one that this
   * machine stores.
   */
  private readonly access: CloudAccess;
  private readonly times: CloudBoardTimes;
  private readonly textChanges = new RecheckedChanges<Card>();

  constructor(
    slug: string,
    workersUrl: string,
    apiToken: string,
    times: CloudBoardTimes = { silenceLimitMs: CLOUD_SILENCE_LIMIT_MS, retryBaseMs: 400 },
  ) {
    this.slug = slug;
    this.path = `/api/projects/${addressPart(slug)}`;
    this.access = { workersUrl, apiToken };
    this.times = times;
  }

  async getColumns(): Promise<Column[]> {
    const columns = await this.getList("/columns", columnFromRow);
    return columns.sort((a, b) => a.position - b.position);
  }

  async addColumn(title: string, position: number): Promise<Column> {
    const id = freeColumnId(title, await this.getColumns());
    const column: Column = { id, title, locked: false, gateType: null, position };
    return makeOnce(this.access, {
      dedupeKey: ["column", this.slug, title],
      make: () => this.request("POST", "/columns", column).then(() => column),
      find: async () => (await this.getColumns()).find((other) => other.title === title) ?? null,
    });
  }

  /** Copies a column from another board and keeps its id. */
  async copyColumn(column: Column): Promise<void> {
    await this.request("POST", "/columns", column);
  }

  async changeColumn(columnId: string, change: Pick<Column, "title" | "position">): Promise<void> {
    await this.request("PUT", `/columns/${addressPart(columnId)}`, change);
  }

  async reorderColumns(columnIds: string[]): Promise<void> {
    for (const [position, id] of columnIds.entries()) {
      await this.request("PUT", `/columns/${addressPart(id)}`, { position });
    }
  }

  async removeColumn(columnId: string): Promise<void> {
    if (!(await this.hasUnlocked(columnId))) return;
    await this.request("DELETE", `/columns/${addressPart(columnId)}`);
    // Move the cards to the trash, because they would be invisible without their column.
    const cards = await this.getCards(columnId);
    await allOf(cards.map((card) => this.trashCard(card.id)));
  }

  async renameColumn(columnId: string, title: string): Promise<void> {
    if (!(await this.hasUnlocked(columnId))) return;
    await this.request("PUT", `/columns/${addressPart(columnId)}`, { title });
  }

  async createCard(input: CardInput, dedupeKey?: string): Promise<Card> {
    const { card, isNew } = await this.sendNewCard(input, dedupeKey);
    const later = laterFields(card);
    if (Object.keys(later).length === 0) return card;
    try {
      return await this.updateCard(card.id, later);
    } catch (error) {
      // Keep a card that an earlier request may have created, because an agent may be working on it.
      if (!isNew) throw error;
      // Delete the new card, because it would look complete although it lacks these fields.
      await this.deleteCard(card.id).catch((failure: unknown) =>
        logFailure("board", `${card.id} of ${this.slug} stays without a part of its fields`, failure),
      );
      throw error;
    }
  }

  /**
   * Creates the card. If the answer is lost or the id is taken, checks whether the card on the board is the requested
   * one. `isNew` is false if an earlier request with the same dedupe key may have created it.
   */
  private async sendNewCard(
    input: CardInput,
    dedupeKey: string | undefined,
  ): Promise<{ card: Card; isNew: boolean }> {
    const draw = cardIdDrawer(dedupeKey);
    for (let tries = 1; ; tries++) {
      const card = newCard(await drawCardId(draw), input);
      const request = { method: "POST", json: newCardBody(card) };
      try {
        const answer = await this.ask("/cards", anObjectOrNothing(), request);
        return { card: { ...card, id: cardFromRow(answer).id || card.id }, isNew: true };
      } catch (error) {
        if (!mayHaveHappened(error) && !isRefusal(error, 409)) throw error;
        const there = await this.getCard(card.id).catch(() => null);
        if (there && isMadeOf(there, card, dedupeKey))
          return { card: { ...card, ...filledFields(there) }, isNew: dedupeKey === undefined };
        if (!there || tries === DRAWS) throw error;
      }
    }
  }

  /** Copies a card from another board and keeps its id. Sends only the fields that the cloud accepts for a new card. */
  async copyCard(card: Readonly<Card>): Promise<void> {
    await this.request("POST", "/cards", newCardBody(card));
  }

  async getCards(columnId?: string, { excludeColumns, limit }: CardQuery = {}): Promise<Card[]> {
    const query = new URLSearchParams();
    if (columnId !== undefined) query.set("columnId", columnId);
    if (excludeColumns?.length) query.set("excludeColumns", excludeColumns.join(","));
    if (limit) query.set("limit", String(limit));
    return this.getList(query.size > 0 ? `/cards?${query}` : "/cards", cardFromRow);
  }

  async getCard(cardId: string): Promise<Card | null> {
    try {
      const card = cardFromRow(await this.read(`/cards/${addressPart(cardId)}`, anObject()));
      // Null makes callers stop the card's agent, so an unreadable answer must not look like a missing card.
      if (!card.id) throw unreadableAnswer();
      return card;
    } catch (error) {
      if (isRefusal(error, 404) && error.reason === "Card not found") return null;
      throw error;
    }
  }

  async moveCard(cardId: string, targetColumnId: string): Promise<void> {
    await this.request("PUT", `/cards/${addressPart(cardId)}`, {
      columnId: targetColumnId,
      lastActivityAt: new Date().toISOString(),
      ...(targetColumnId === TRASH_COLUMN ? {} : { trashedAt: null }),
    });
  }

  async deleteCard(cardId: string): Promise<void> {
    await this.deleteCards([cardId]);
  }

  async updateCard(cardId: string, patch: Partial<Card>): Promise<Card> {
    await this.request("PUT", `/cards/${addressPart(cardId)}`, cardChangesBody(patch));
    return (await this.getCard(cardId)) ?? { ...cardFromRow({}), ...patch, id: cardId };
  }

  /**
   * Reads the notes, changes them and writes them back, because the cloud can't do this in one step. Changes by this
   * process wait for each other, but other machines may write in between.
   */
  changeNotes(cardId: string, change: (notes: string) => string): Promise<Card> {
    return this.textChanges.change(cardId, async () => {
      const { notes: before = "" } = await this.cardOf(cardId);
      const after = change(before);
      const result = await this.updateCard(cardId, { notes: after });
      const added = additionTo(before, after) ?? after.trim();
      const isIn = ({ notes = "" }: Card) => notes.includes(added);
      const redo = async (card: Card) => (isIn(card) ? card : { ...card, notes: change(card.notes ?? "") });
      return { result, made: { ...this.madeChange(cardId, redo), standing: { text: "notes", isIn } } };
    });
  }

  /**
   * Changes the card's texts based on the stored ones. If another machine overwrites them at the same time, makes the
   * change again.
   */
  changeTexts(cardId: string, change: (card: Card) => Promise<CardTexts>): Promise<Card> {
    return this.textChanges.change(cardId, async () => {
      let before = await this.cardOf(cardId);
      let written = await change(before);
      let result = await this.updateCard(cardId, written);
      const isIn = (card: Card) => hasTexts(card, written, before);
      for (let attempts = 1; attempts < MAX_ATTEMPTS && !isIn(result); attempts++) {
        before = result;
        written = await change(before);
        result = await this.updateCard(cardId, written);
      }
      const redo = async (card: Card) => {
        const texts = await change(card);
        return hasTexts(card, texts) ? card : { ...card, ...texts };
      };
      const standing = { text: Object.keys(written).join(), isIn };
      return { result, made: { ...this.madeChange(cardId, redo), standing } };
    });
  }

  private madeChange(cardId: string, redo: MadeChange<Card>["redo"]): MadeChange<Card> {
    return {
      read: () => this.cardOf(cardId),
      redo,
      write: ({ title, prompt, notes }, before) =>
        this.updateCard(cardId, {
          ...(title !== before.title && { title }),
          ...(prompt !== before.prompt && { prompt }),
          ...(notes !== before.notes && { notes }),
        }),
    };
  }

  async reorderCards(_columnId: string, cardIds: string[]): Promise<void> {
    for (const [position, id] of cardIds.entries()) {
      await this.request("PUT", `/cards/${addressPart(id)}`, { position });
    }
  }

  async trashCard(cardId: string): Promise<void> {
    const now = new Date();
    await this.request("PUT", `/cards/${addressPart(cardId)}`, {
      columnId: TRASH_COLUMN,
      trashedAt: now.getTime(),
      lastActivityAt: now.toISOString(),
    });
  }

  async emptyTrash(): Promise<void> {
    const cards = await this.getCards(TRASH_COLUMN);
    await this.deleteCards(cards.map(({ id }) => id));
  }

  async getDependencies(): Promise<Dependency[]> {
    return this.getList("/dependencies", dependencyFromRow);
  }

  async addDependency(from: string, to: string): Promise<void> {
    await this.request("POST", "/dependencies", { from, to });
  }

  async removeDependency(from: string, to: string): Promise<void> {
    await this.request("DELETE", `/dependencies/${addressPart(from)}/${addressPart(to)}`);
  }

  async hasUnmetDependencies(cardId: string): Promise<boolean> {
    const blockers = (await this.getDependencies()).filter(({ to }) => to === cardId);
    const cards = await Promise.all(blockers.map(({ from }) => this.getCard(from)));
    return cards.some((card) => card?.columnId !== DONE_COLUMN);
  }

  private async cardOf(cardId: string): Promise<Card> {
    const card = await this.getCard(cardId);
    if (!card) throw new Error(`Card "${cardId}" not found`);
    return card;
  }

  private async deleteCards(cardIds: readonly string[]): Promise<void> {
    const gone: string[] = [];
    const deletions = cardIds.map(async (id) => {
      await this.request("DELETE", `/cards/${addressPart(id)}`).catch(async (error: unknown) => {
        const isGone = mayHaveHappened(error) && (await this.getCard(id).catch(() => error)) === null;
        if (!isGone) throw error;
      });
      gone.push(id);
    });
    try {
      await allOf(deletions);
    } finally {
      // Remove the dependencies of the deleted cards even if other deletions failed, because these cards won't be
      // deleted again.
      if (gone.length > 0) {
        await this.dropDependencies(gone).catch((error: unknown) =>
          logFailure("board", `cards of ${this.slug} may wait for deleted ones`, error),
        );
      }
    }
  }

  /** Removes the dependencies of deleted cards, because these cards never reach Done and would block others forever. */
  private async dropDependencies(cardIds: readonly string[]): Promise<void> {
    const isGone = ({ from, to }: Dependency) => cardIds.includes(from) || cardIds.includes(to);
    const left = (await this.getDependencies()).filter(isGone);
    await allOf(left.map(({ from, to }) => this.removeDependency(from, to)));
  }

  private async hasUnlocked(columnId: string): Promise<boolean> {
    const column = (await this.getColumns()).find(({ id }) => id === columnId);
    if (column?.locked) throw new Error(`Column "${columnId}" is locked`);
    return column !== undefined;
  }

  private async getList<T>(path: string, read: (row: unknown) => T): Promise<T[]> {
    // Only accept a list, because the page of a proxy, such as a sign-in page, must not look like an empty board.
    return (await this.read(path, aList())).map(read);
  }

  private read<T>(path: string, answer: AnswerShape<T>): Promise<T> {
    return this.repeated(() => this.ask(path, answer));
  }

  /** Retries a PUT after a temporary failure, because it can safely be sent twice. */
  private request(method: Change, path: string, json?: unknown): Promise<void> {
    const send = () => askCloud(this.access, this.path + path, NOTHING, this.with({ method, json }));
    return method === "PUT" ? this.repeated(send) : send();
  }

  private repeated<T>(send: () => Promise<T>): Promise<T> {
    return retryTransient(send, { baseMs: this.times.retryBaseMs });
  }

  private ask<T>(path: string, answer: AnswerShape<T>, request: CloudRequest = {}): Promise<T> {
    return askCloud(this.access, this.path + path, answer, this.with(request));
  }

  private with(request: CloudRequest): CloudRequest {
    return { ...request, silenceMs: this.times.silenceLimitMs, explain: DESCRIBE_REFUSAL };
  }
}

/** How many ids to try for a new card. About one in several hundred new cards draws an id that is taken. */
const DRAWS = 5;

const filledFields = (card: Card): Partial<Card> =>
  Object.fromEntries(Object.entries(card).filter(([, value]) => isFilled(value)));

const DESCRIBE_REFUSAL: DescribeRefusal = (status, body) => formatApiError(body, status, "Cloud");

const MAX_ATTEMPTS = 3;

/**
 * Whether the card has these texts. With `before`, it is enough if it has the lines that were added since then. Ignores
 * differences in white space, because the cloud may remove some.
 */
function hasTexts(card: Card, texts: CardTexts, before?: Card): boolean {
  const plain = (text: string) => text.replace(/\s+/g, " ").trim();
  return (["title", "prompt", "notes"] as const).every((name) => {
    const { [name]: text } = texts;
    const { [name]: now = "" } = card;
    if (text === undefined || plain(text) === plain(now)) return true;
    return before !== undefined && hasNewLines(text, before[name] ?? "", now);
  });
}

/** Waits for all tasks, so that none continues after a failure, then throws the first error. */
async function allOf(tasks: Promise<unknown>[]): Promise<void> {
  for (const result of await Promise.allSettled(tasks)) if (result.status === "rejected") throw result.reason;
}
