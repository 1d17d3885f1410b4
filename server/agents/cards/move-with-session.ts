import type { IN_PROGRESS_COLUMN, REVIEW_COLUMN } from "../../../common/records/columns.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { wholeBoard } from "../../store/board/whole-board.js";

/** Where a card stands while somebody works on it. */
export type WorkColumn = typeof IN_PROGRESS_COLUMN | typeof REVIEW_COLUMN;

/**
 * Lets a card follow its session. Nothing follows from that but what a board tells by itself, so that hooks, which
 * agents wait for, need no more than the board. Every other move is `changeColumn`.
 */
export async function moveWithSession(
  board: ProjectBoard,
  cardId: string,
  columnId: WorkColumn,
): Promise<void> {
  await wholeBoard(board).moveCard(cardId, columnId);
}
