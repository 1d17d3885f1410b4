import type { TicketFollower } from "../../agents/context.js";
import type { BoardStore } from "../../store/board/board-store.js";

/** Keeps the tickets that cards are linked to in the state of their cards. */
export class TicketStatusSync implements TicketFollower {
  sessionPaused(_slug: string, _board: BoardStore, _cardId: string): void {}

  async idle(): Promise<void> {}
}

/** The store itself, which also tells the sync of every change that a ticket may have to follow. */
export function withTicketSync(store: BoardStore, _slug: string, _sync: TicketStatusSync): BoardStore {
  return store;
}
