import type { Board, Card } from "../../../common/records/board.js";
import { UnreadableFileError } from "../json-file.js";

/** What a board file held, with the lists that it lacks. The project registry writes it without cards. */
export function boardFrom(stored: Partial<Board> | null, path: string): Board {
  const { columns, dependencies, cards } = stored ?? {};
  const board = Object.assign(stored ?? {}, {
    columns: columns ?? [],
    dependencies: dependencies ?? [],
    cards: cards ?? [],
  });
  // A list of another kind would be lost with the next change.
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
