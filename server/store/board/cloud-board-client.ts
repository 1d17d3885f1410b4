import { parseJson } from "../../../common/json.js";
import type { Card, Column, Dependency } from "../../../common/records/board.js";
import { DONE_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { logFailure } from "../../lib/log.js";
import { addressPart } from "../../lib/plain-name.js";
import { formatApiError } from "../cloud/api-error.js";
import { CLOUD_SILENCE_LIMIT_MS, cloudFetch, jsonRequest, withSilenceLimit } from "../cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../cloud/platform-cloud-config.js";
import { freeColumnId } from "./board-edits.js";
import type { BoardStore, CardInput, CardQuery } from "./board-store.js";
import { laterFields } from "./card-fields.js";
import { cardChangesBody, cardFromRow, columnFromRow, dependencyFromRow, newCardBody } from "./cloud-rows.js";
import { drawCardId } from "./draw-card-id.js";
import { newCard } from "./new-card.js";
import { retryTransient } from "./retry-transient.js";

type Method = "GET" | "POST" | "PUT" | "DELETE";

/** The team cloud refused a request, or answered what is no answer to it. */
export class CloudBoardError extends Error {
  override name = "CloudBoardError";
  readonly status: number;
  /** The cloud's own word for it, such as "Card not found". */
  readonly reason: string | undefined;

  constructor(message: string, status: number, reason?: string) {
    super(message);
    this.status = status;
    this.reason = reason;
  }
}

export interface CloudBoardTimes {
  silenceLimitMs: number;
  retryBaseMs: number;
}

/** Reads and changes a project's board in the team cloud. */
export class CloudBoardClient implements BoardStore {
  readonly slug: string;
  private readonly address: string;
  /** The token in here is replaced when the cloud refuses it and this machine stores a newer one. */
  private readonly access: { apiToken: string };
  private readonly times: CloudBoardTimes;
  private readonly noteChanges = new KeyedQueue();

  constructor(
    slug: string,
    workersUrl: string,
    apiToken: string,
    times: CloudBoardTimes = { silenceLimitMs: CLOUD_SILENCE_LIMIT_MS, retryBaseMs: 400 },
  ) {
    this.slug = slug;
    this.address = `${withoutTrailingSlashes(workersUrl)}/api/projects/${addressPart(slug)}`;
    this.access = { apiToken };
    this.times = times;
  }

  async getColumns(): Promise<Column[]> {
    const columns = await this.getList("/columns", columnFromRow);
    return columns.sort((a, b) => a.position - b.position);
  }

  async addColumn(title: string, position: number): Promise<Column> {
    const id = freeColumnId(title, await this.getColumns());
    const column: Column = { id, title, locked: false, gateType: null, position };
    await this.request("POST", "/columns", column);
    return column;
  }

  /** Takes a column of another board over, under its own id. */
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
    // Without their column the cards would show nowhere.
    const cards = await this.getCards(columnId);
    await allOf(cards.map((card) => this.trashCard(card.id)));
  }

  async renameColumn(columnId: string, title: string): Promise<void> {
    if (!(await this.hasUnlocked(columnId))) return;
    await this.request("PUT", `/columns/${addressPart(columnId)}`, { title });
  }

  async createCard(input: CardInput): Promise<Card> {
    const card = newCard(await drawCardId(), input);
    const answer = await this.request("POST", "/cards", newCardBody(card));
    const made = { ...card, id: cardFromRow(answer).id || card.id };
    const later = laterFields(card);
    if (Object.keys(later).length === 0) return made;
    try {
      return await this.updateCard(made.id, later);
    } catch (error) {
      // Half a card would be taken for a whole one.
      await this.deleteCard(made.id).catch((failure: unknown) =>
        logFailure("board", `${made.id} of ${this.slug} stays without a part of its fields`, failure),
      );
      throw error;
    }
  }

  /** Takes a card of another board over, under its own id, with what a new card has. */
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
      const card = cardFromRow(await this.request("GET", `/cards/${addressPart(cardId)}`));
      return card.id ? card : null;
    } catch (error) {
      const isMissing =
        error instanceof CloudBoardError && error.status === 404 && error.reason === "Card not found";
      if (isMissing) return null;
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

  /** The cloud has no such change, so only this process's own ones wait for each other. */
  changeNotes(cardId: string, change: (notes: string) => string): Promise<Card> {
    return this.noteChanges.run(cardId, async () => {
      const card = await this.getCard(cardId);
      if (!card) throw new Error(`Card "${cardId}" not found`);
      return this.updateCard(cardId, { notes: change(card.notes ?? "") });
    });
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

  private async deleteCards(cardIds: readonly string[]): Promise<void> {
    const gone: string[] = [];
    const deletions = cardIds.map(async (id) => {
      await this.request("DELETE", `/cards/${addressPart(id)}`);
      gone.push(id);
    });
    try {
      await allOf(deletions);
    } finally {
      // Those that are gone can't be deleted again, whatever became of the others.
      if (gone.length > 0) {
        await this.dropDependencies(gone).catch((error: unknown) =>
          logFailure("board", `cards of ${this.slug} may wait for deleted ones`, error),
        );
      }
    }
  }

  /** A blocker that is gone never reaches Done. */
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
    const rows = await this.request("GET", path);
    if (!Array.isArray(rows)) throw unreadableAnswer(200);
    return rows.map(read);
  }

  /** What may be sent twice is repeated when it fails for a passing reason. */
  private request(method: Method, path: string, body?: unknown): Promise<unknown> {
    const send = () => this.send(method, path, body);
    const isRepeatable = method === "GET" || method === "PUT";
    return isRepeatable ? retryTransient(send, { baseMs: this.times.retryBaseMs }) : send();
  }

  private async send(method: Method, path: string, body: unknown): Promise<unknown> {
    const { response, text } = await withSilenceLimit(async (signal) => {
      const response = await cloudFetch(this.access, `${this.address}${path}`, {
        ...jsonRequest(method, body),
        signal,
      });
      return { response, text: await response.text() };
    }, this.times.silenceLimitMs);

    const answer = text.trim() ? parseJson(text) : null;
    if (response.ok) {
      // A page in between, such as a sign-in, must not pass for an empty board.
      if (answer === undefined) throw unreadableAnswer(response.status);
      return answer;
    }
    throw new CloudBoardError(
      formatApiError(answer, response.status, "Cloud"),
      response.status,
      reasonOf(answer),
    );
  }
}

/** Waits for all of them, so that nothing goes on behind a failure; then tells the first. */
async function allOf(tasks: Promise<unknown>[]): Promise<void> {
  for (const result of await Promise.allSettled(tasks)) if (result.status === "rejected") throw result.reason;
}

function reasonOf(answer: unknown): string | undefined {
  if (typeof answer !== "object" || answer === null || !("error" in answer)) return undefined;
  return typeof answer.error === "string" ? answer.error : undefined;
}

function unreadableAnswer(status: number): CloudBoardError {
  return new CloudBoardError("The team cloud sent an answer that could not be read.", status);
}
