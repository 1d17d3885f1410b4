import { createContext, useContext } from "react";

/** What every part of a board needs. The object stays the same for as long as the board exists. */
export interface BoardContextValue {
  slug: string;
  openCard: (cardId: string) => void;
  /** Starts all cards in the backlog. Asks first if some of them are hidden. */
  startAll: () => void;
}

const nowhere: BoardContextValue = { slug: "", openCard: () => {}, startAll: () => {} };

export const BoardContext = createContext(nowhere);

export function useBoard(): BoardContextValue {
  return useContext(BoardContext);
}
