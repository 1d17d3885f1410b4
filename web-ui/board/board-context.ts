import { createContext, useContext } from "react";

/**
 * What every part of a board needs. The object must stay the same while the board exists, otherwise all cards would
 * render again.
 */
export interface BoardContextValue {
  slug: string;
  /** Whether the project's files are on this computer. Otherwise, no task can start here. */
  hasFiles: boolean;
  openCard: (cardId: string) => void;
  /** Starts all cards in the backlog. Asks first if a search or the owner filter hides some of them. */
  startAll: () => void;
}

const nowhere: BoardContextValue = { slug: "", hasFiles: true, openCard: () => {}, startAll: () => {} };

export const BoardContext = createContext(nowhere);

export function useBoard(): BoardContextValue {
  return useContext(BoardContext);
}
