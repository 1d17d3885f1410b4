import type { Board, Card } from "../../../../common/records/board.js";
import { TRASH_COLUMN } from "../../../../common/records/columns.js";
import { signatureOf } from "../../../lib/atomic-write.js";
import { KeyedQueue } from "../../../lib/keyed-queue.js";
import { removeCards } from "../../../store/board/board-edits.js";
import { cardFromRow } from "../../../store/board/cloud-rows.js";
import { readLastBoard } from "../../../store/board/last-board.js";
import { pushLocalBoard } from "../../../store/board/push-board.js";
import type { CloudAccess } from "../../../store/context.js";
import { UNCHANGED, updateJsonFile } from "../../../store/json-file.js";
import { getProjectBoardPath } from "../../../store/paths.js";
import { setCloudSynced } from "../../../store/projects/set-cloud-synced.js";
import type { ServerContext } from "../../context.js";

type Context = Pick<ServerContext, "registry" | "evictBoardManager">;

export interface BoardMove {
  cardsCreated: number;
  cardsAlreadyThere: number;
  /** What the cloud lacks, each with the reason. */
  failures: string[];
}

const moves = new KeyedQueue();

/** A project's board moves one way at a time. */
export function moveAlone<T>(slug: string, move: () => Promise<T>): Promise<T> {
  return moves.run(slug, move);
}

/**
 * Sends a project's board to the team cloud, and lets the project use it there once all of it has arrived. With any
 * failure it stays as it was.
 */
export async function moveBoardToCloud(ctx: Context, slug: string, cloud: CloudAccess): Promise<BoardMove> {
  const path = getProjectBoardPath(slug);
  let cardsCreated = 0;
  let cardsAlreadyThere: number | undefined;
  const isAsThere = await lookerFor(slug, cloud);
  for (;;) {
    const sent = await signatureOf(path);
    const {
      failures,
      deletedThere = [],
      ...push
    } = await pushLocalBoard(slug, cloud, {
      isWanted: ({ columnId }) => columnId !== TRASH_COLUMN,
      isAsThere,
    });
    cardsCreated += push.cardsCreated;
    cardsAlreadyThere ??= push.cardsAlreadyThere;
    if (failures.length > 0 || (await leaveLocalBoard(ctx, slug, { path, sent, deletedThere }))) {
      return { cardsCreated, cardsAlreadyThere, failures };
    }
  }
}

/** A project that was in this cloud before has its board as it was then. */
async function lookerFor(
  slug: string,
  { workersUrl }: CloudAccess,
): Promise<(card: Readonly<Card>) => boolean> {
  const last = await readLastBoard(slug, workersUrl);
  const times = new Map(last?.cards.map((row) => [row.id, cardFromRow(row).updatedAt]));
  return ({ id, updatedAt }) => updatedAt !== "" && times.get(id) === updatedAt;
}

interface LocalBoard {
  path: string;
  /** The state of the file that was sent. */
  sent: string | null;
  deletedThere: readonly string[];
}

/** False when somebody has worked on the board since it was sent. While it is locked, nobody can. */
async function leaveLocalBoard(
  ctx: Context,
  slug: string,
  { path, sent, deletedThere }: LocalBoard,
): Promise<boolean> {
  let isLeft = false;
  const leave = async (board: Board | null) => {
    isLeft = (await signatureOf(path)) === sent;
    if (isLeft) await setCloudSynced(ctx, slug, true);
    if (!isLeft || !board || deletedThere.length === 0) return UNCHANGED;
    // They would come back when the project leaves the cloud again.
    removeCards(board, ({ id }) => deletedThere.includes(id));
    return board;
  };
  await updateJsonFile<Board>(path, leave, { createFolder: false });
  return isLeft;
}
