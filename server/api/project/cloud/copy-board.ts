import { isDeepStrictEqual } from "node:util";
import { type CloudBoard, readLastBoard, saveLastBoard } from "../../../store/board/last-board.js";
import type { CloudAccess } from "../../../store/context.js";
import { readCloudBoard } from "./backup-board.js";

/**
 * Keeps a copy of a shared board, in case the team cloud loses the project or is switched off here. Returns null if the
 * cloud has no such board, or an empty one that had cards before.
 */
export async function copySharedBoard(
  slug: string,
  cloud: CloudAccess,
  signal?: AbortSignal,
): Promise<CloudBoard | null> {
  const { workersUrl } = cloud;
  const last = await readLastBoard(slug, workersUrl);
  const board = await readCloudBoard(cloud, slug, last?.cards);
  // Keep the last copy if all cards disappear at once, because that is probably a mistake and not what the team wanted.
  const isEmptied = board?.cards.length === 0 && last !== null && last.cards.length > 0;
  if (!board || isEmptied || signal?.aborted) return null;
  const { columns, dependencies, cards } = last ?? {};
  if (!isDeepStrictEqual(board, { columns, dependencies, cards })) {
    await saveLastBoard(slug, workersUrl, board);
  }
  return board;
}
