import { createContext, useContext } from "react";

/** What every part of a board needs. It stays the same object for the life of the board. */
export interface BoardContextValue {
  slug: string;
  openCard: (cardId: string) => void;
  /** Starts the backlog, and asks first where some of it is out of sight. */
  startAll: () => void;
}

const nowhere: BoardContextValue = { slug: "", openCard: () => {}, startAll: () => {} };

export const BoardContext = createContext(nowhere);

export function useBoard(): BoardContextValue {
  return useContext(BoardContext);
}
