import { appendCardNote } from "../../../../common/card-note.js";
import type { Board, Card } from "../../../../common/records/board.js";
import { TRASH_COLUMN } from "../../../../common/records/columns.js";
import { signatureOf } from "../../../lib/atomic-write.js";
import { KeyedQueue } from "../../../lib/keyed-queue.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { removeCards } from "../../../store/board/board-edits.js";
import type { CardTexts } from "../../../store/board/board-store.js";
import { cardFromRow } from "../../../store/board/cloud-rows.js";
import { readLastBoard } from "../../../store/board/last-board.js";
import { type EarlierBoard, pushLocalBoard } from "../../../store/board/push-board.js";
import type { CloudAccess } from "../../../store/context.js";
import { UNCHANGED, updateJsonFile } from "../../../store/json-file.js";
import { getProjectBoardPath } from "../../../store/paths.js";
import { setCloudSynced } from "../../../store/projects/set-cloud-synced.js";
import { mergeCardTexts } from "../../board/merge-card-texts.js";
import type { ServerContext } from "../../context.js";

type Context = Pick<ServerContext, "registry" | "evictBoardManager">;

export interface BoardMove {
  cardsCreated: number;
  cardsAlreadyThere: number;
  /** What the cloud didn't get, each with the reason. */
  failures: string[];
}

const moves = new KeyedQueue();

/** Runs only one move of a project's board at a time. */
export function withMoveLock<T>(slug: string, move: () => Promise<T>): Promise<T> {
  return moves.run(slug, move);
}

/**
 * Sends a project's board to the team cloud. Once everything has arrived, the project uses the cloud's board. After any
 * failure, it keeps using the local one.
 */
export async function moveBoardToCloud(ctx: Context, slug: string, cloud: CloudAccess): Promise<BoardMove> {
  const path = getProjectBoardPath(slug);
  let cardsCreated = 0;
  let cardsAlreadyThere: number | undefined;
  const earlier = await earlierBoard(slug, cloud);
  for (;;) {
    const sent = await signatureOf(path);
    const {
      failures,
      deletedThere = [],
      ...push
    } = await pushLocalBoard(slug, cloud, {
      isWanted: ({ columnId }) => columnId !== TRASH_COLUMN,
      earlier,
    });
    cardsCreated += push.cardsCreated;
    cardsAlreadyThere ??= push.cardsAlreadyThere;
    if (failures.length > 0 || (await leaveLocalBoard(ctx, slug, { path, sent, deletedThere }))) {
      return { cardsCreated, cardsAlreadyThere, failures };
    }
  }
}

/** Returns the board that this machine and the team last had in common. It shows what each side has changed. */
export async function earlierBoard(slug: string, cloud: CloudAccess): Promise<EarlierBoard> {
  const last = await readLastBoard(slug, cloud.workersUrl);
  return {
    cards: new Map(last?.cards.map((row) => [row.id, cardFromRow(row)])),
    dependencies: last?.dependencies ?? [],
    mergeTexts: mergeWithTeam,
  };
}

/**
 * Merges the texts of both sides. If both have changed the same lines, keeps the team's text, and adds the local one as
 * a note.
 */
async function mergeWithTeam(
  card: Readonly<Card>,
  there: Readonly<Card>,
  began: Readonly<Card>,
): Promise<CardTexts> {
  const merged: CardTexts = {};
  const notes: string[] = [];
  for (const name of ["title", "prompt", "notes"] as const) {
    const text = card[name] ?? "";
    const before = began[name] ?? "";
    if (text === before) continue;
    try {
      // Pass the text as `sent`, too, because an earlier attempt may already have sent it.
      const origins = { began: { [name]: before }, sent: { [name]: [text] } };
      Object.assign(merged, await mergeCardTexts(there, { [name]: text }, origins));
    } catch (error) {
      if (!(error instanceof RpcError) || error.code !== "CONFLICT") throw error;
      merged[name] = there[name] ?? "";
      const note = `The ${name} before this card was synced again: ${text}`;
      if (!there.notes?.includes(note)) notes.push(note);
    }
  }
  if (notes.length === 0) return merged;
  const add = (all: string, note: string) => appendCardNote(all, note, new Date(), "Voxbury");
  return { ...merged, notes: notes.reduce(add, merged.notes ?? there.notes ?? "") };
}

interface LocalBoard {
  path: string;
  /** The signature of the file when it was sent. */
  sent: string | null;
  deletedThere: readonly string[];
}

/**
 * Makes the project use the cloud's board. If the local one has changed since it was sent, does nothing and returns
 * false. The file is locked in the meantime, so that nobody can change it.
 */
async function leaveLocalBoard(
  ctx: Context,
  slug: string,
  { path, sent, deletedThere }: LocalBoard,
): Promise<boolean> {
  let isLeft = false;
  const leave = async (board: Board | null) => {
    isLeft = (await signatureOf(path)) === sent;
    if (isLeft) await setCloudSynced(ctx, slug, true);
    const waiting = board?.cards?.filter(({ awaitsCloud }) => awaitsCloud) ?? [];
    if (!isLeft || !board || deletedThere.length + waiting.length === 0) return UNCHANGED;
    for (const card of waiting) delete card.awaitsCloud;
    // Otherwise these cards would come back when the project leaves the cloud again.
    removeCards(board, ({ id }) => deletedThere.includes(id));
    return board;
  };
  await updateJsonFile<Board>(path, leave, { createFolder: false });
  return isLeft;
}
