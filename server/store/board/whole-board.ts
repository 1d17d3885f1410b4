import type { BoardStore, ProjectBoard } from "./board-store.js";

/**
 * Returns the board with the methods that create, move and remove cards. Only `server/agents/cards/` may use it, which
 * the check of imports enforces.
 */
export function wholeBoard(board: ProjectBoard): BoardStore {
  if (!isWhole(board)) throw new Error(`The board of ${board.slug} can only be read`);
  return board;
}

function isWhole(board: ProjectBoard): board is BoardStore {
  return "moveCard" in board;
}
