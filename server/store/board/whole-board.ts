import type { BoardStore, ProjectBoard } from "./board-store.js";

/** For the doors alone, which make, move and remove cards: the check of imports refuses everybody else. */
export function wholeBoard(board: ProjectBoard): BoardStore {
  if (!isWhole(board)) throw new Error(`The board of ${board.slug} can only be read`);
  return board;
}

function isWhole(board: ProjectBoard): board is BoardStore {
  return "moveCard" in board;
}
