import type { JsonObject } from "../../../common/json.js";
import type { Card, Column, Dependency } from "../../../common/records/board.js";
import { DONE_COLUMN } from "../../../common/records/columns.js";
import { RpcError } from "../../lib/rpc-error.js";
import { isRefusal } from "../cloud/cloud-error.js";
import { readStateFile, writeJsonFile } from "../json-file.js";
import { getLastBoardPath } from "../paths.js";
import { normalizeWorkersUrl } from "../projects/cloud-binding.js";
import { selectCards } from "./board-edits.js";
import type { BoardStore } from "./board-store.js";
import { cardFromRow } from "./cloud-rows.js";

/**
 * A board as last read from the team cloud. Cards are raw rows, because a field that a row lacks isn't the same as an
 * empty one.
 */
export interface CloudBoard {
  columns: Column[];
  dependencies: Dependency[];
  cards: (JsonObject & { id: string })[];
}

interface LastBoard extends CloudBoard {
  /** The address of the team cloud that the board was read from. */
  cloud: string;
}

/** Returns the shared board as this machine last read it from this cloud. Null if there is none. */
export async function readLastBoard(slug: string, workersUrl: string): Promise<CloudBoard | null> {
  const { value } = await readStateFile<LastBoard>(getLastBoardPath(slug));
  return value?.cloud === normalizeWorkersUrl(workersUrl) ? value : null;
}

/**
 * Like `readLastBoard`, for a project whose cloud can't be reached. If the project names no cloud, returns the copy
 * anyway, because there was only one cloud that it can be from.
 */
export async function readLastBoardOf(
  slug: string,
  cloudBrain: string | null | undefined,
): Promise<CloudBoard | null> {
  const { value } = await readStateFile<LastBoard>(getLastBoardPath(slug));
  return !cloudBrain || value?.cloud === cloudBrain ? value : null;
}

export async function saveLastBoard(slug: string, workersUrl: string, board: CloudBoard): Promise<void> {
  const copy: LastBoard = { cloud: normalizeWorkersUrl(workersUrl), ...board };
  await writeJsonFile(getLastBoardPath(slug), copy, { flush: false });
}

/** Slugs of projects whose stored copy may be older than the board that the user has seen. */
const outdated = new Set<string>();

export const isOutdated = (slug: string): boolean => outdated.has(slug);

export const markOutdated = (slug: string): void => void outdated.add(slug);

export const resetOutdated = (slug: string): void => void outdated.delete(slug);

/** Slugs of projects that the team cloud no longer had when their board was last read. */
const unlisted = new Set<string>();

export const isUnlisted = (slug: string): boolean => unlisted.has(slug);

/**
 * Call this when a project moves to the team cloud or away from it, because what the last read found then no longer
 * applies.
 */
export const forgetUnlisted = (slug: string): boolean => unlisted.delete(slug);

/**
 * Wraps a board in the team cloud. If the cloud no longer has the project, the board can still be read as it last was.
 * The project may be gone by mistake or because a colleague removed it, so the user here decides what happens next.
 */
export function withLastBoard(store: BoardStore, workersUrl: string): BoardStore {
  const { slug } = store;
  const last = async (error: unknown) => {
    const board = isGone(error) ? await readLastBoard(slug, workersUrl) : null;
    if (!board) throw error;
    unlisted.add(slug);
    return { ...board, cards: board.cards.map(cardFromRow) };
  };
  const seen = new Map<string, string>();
  const see = (read: string, cards: Readonly<Card>[]) => {
    unlisted.delete(slug);
    const now = cards.map(({ id, columnId, updatedAt }) => `${id} ${columnId} ${updatedAt}`).join("\n");
    if ((seen.get(read) ?? now) !== now) outdated.add(slug);
    seen.set(read, now);
    return cards;
  };
  const reads: Partial<BoardStore> = {
    getColumns: () => store.getColumns().catch(async (error) => (await last(error)).columns),
    getCards: (columnId, query = {}) =>
      store
        .getCards(columnId, query)
        .then((cards) => see(JSON.stringify([columnId, query]), cards))
        .catch(async (error) => selectCards((await last(error)).cards, columnId, query)),
    getCard: (cardId) =>
      store.getCard(cardId).catch(async (error) => findCard((await last(error)).cards, cardId)),
    getDependencies: () => store.getDependencies().catch(async (error) => (await last(error)).dependencies),
    hasUnmetDependencies: (cardId) =>
      store.hasUnmetDependencies(cardId).catch(async (error) => {
        const { cards, dependencies } = await last(error);
        return dependencies.some(
          ({ from, to }) => to === cardId && findCard(cards, from)?.columnId !== DONE_COLUMN,
        );
      }),
  };
  return new Proxy(store, {
    get(target, name) {
      const read: unknown = Reflect.get(reads, name);
      if (read) return read;
      const member: unknown = Reflect.get(target, name, target);
      if (typeof member !== "function") return member;
      return async (...input: unknown[]) => {
        try {
          return await Reflect.apply(member, target, input);
        } catch (error) {
          throw isGone(error) ? readOnly() : error;
        }
      };
    },
  });
}

const isGone = (error: unknown) => isRefusal(error, 404) && error.reason === "Project not found";

const findCard = (cards: readonly Card[], cardId: string) => cards.find(({ id }) => id === cardId) ?? null;

function readOnly(): RpcError {
  return new RpcError(
    "PRECONDITION_FAILED",
    "Voxbury doesn't have this project any more, so its board can only be read. Keep it on this machine, or sync it " +
      "to Voxbury again.",
  );
}
