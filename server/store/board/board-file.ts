import type { Board, Card } from "../../../common/records/board.js";
import { UnreadableFileError } from "../json-file.js";

/** Returns the stored board. Adds missing lists, because the project registry creates the file without cards. */
export function boardFrom(stored: Partial<Board> | null, path: string): Board {
  const { columns, dependencies, cards } = stored ?? {};
  const board = Object.assign(stored ?? {}, {
    columns: columns ?? [],
    dependencies: dependencies ?? [],
    cards: cards ?? [],
  });
  // Throw if a value isn't a list, because the next change would overwrite it.
  const lists = [board.columns, board.dependencies, board.cards];
  if (Array.isArray(board) || !lists.every(Array.isArray)) throw new UnreadableFileError(path);
  for (const card of board.cards) renameFocusKey(card);
  return board;
}

function renameFocusKey(card: Card): void {
  const { videdeSessionId: older } = card;
  if (older === undefined) return;
  delete card.videdeSessionId;
  if (card.focusSessionId === undefined && typeof older === "string") card.focusSessionId = older;
}
