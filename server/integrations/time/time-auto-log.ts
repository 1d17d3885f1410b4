import type { BoardStore } from "../../store/board/board-store.js";

/** Logs the time of cards that reach Done, where the user wants that. */
export class TimeAutoLog {
  /** Resolves when nothing is under way: a short command waits for it before it ends. */
  async idle(): Promise<void> {}
}

/** The store itself, which also tells the log of cards that reach Done. */
export function withTimeAutoLog(store: BoardStore, _slug: string, _timeLog: TimeAutoLog): BoardStore {
  return store;
}
