import type { IN_PROGRESS_COLUMN, REVIEW_COLUMN } from "../../../common/records/columns.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { wholeBoard } from "../../store/board/whole-board.js";

/** The columns for cards that somebody works on. */
export type WorkColumn = typeof IN_PROGRESS_COLUMN | typeof REVIEW_COLUMN;

/**
 * Moves a card to the column that matches its session. Does nothing else, because agents wait for the hooks that call
 * this. Use `changeColumn` for every other move.
 */
export async function moveWithSession(
  board: ProjectBoard,
  cardId: string,
  columnId: WorkColumn,
): Promise<void> {
  await wholeBoard(board).moveCard(cardId, columnId);
}
