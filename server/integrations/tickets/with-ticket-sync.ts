/*
 * Wraps a board store so that changes made through the wrapper also reach the ticket sync. Each
 * method changes the store first and tells the sync afterwards, so a change that throws isn't
 * passed on. Moves and links are only handed over, while the clean-up after a deletion is awaited.
 * The sync gets the inner store, so its own calls on the board don't come back here.
 */
import { TRASH_COLUMN } from "../../../common/records/columns.js";
import type { BoardStore } from "../../store/board/board-store.js";
import { watchedBoard } from "../watched-board.js";
import type { TicketStatusSync } from "./ticket-status-sync.js";

/** The store itself, which also tells the sync of every change that a ticket may have to follow. */
export function withTicketSync(
  store: BoardStore,
  slug: string,
  sync: Pick<TicketStatusSync, "cardMoved" | "ticketLinked" | "cardDeleted">,
): BoardStore {
  // A column that can't be read counts as empty, so that the change itself still goes ahead.
  const idsIn = async (columnId: string) => {
    const cards = await store.getCards(columnId).catch(() => []);
    return cards.map(({ id }) => id);
  };
  return watchedBoard(store, {
    async createCard(input, wish) {
      const card = await store.createCard(input, wish);
      if (card.marrowbyIssueKey) sync.ticketLinked(slug, store, card.id);
      return card;
    },
    async moveCard(cardId, columnId) {
      await store.moveCard(cardId, columnId);
      sync.cardMoved(slug, store, cardId, columnId);
    },
    async updateCard(cardId, patch) {
      const { columnId, marrowbyIssueKey } = patch;
      const isLinking = columnId === undefined && marrowbyIssueKey;
      // The old key must be read before the update replaces it. Saving the same key again is then
      // not taken for a new link.
      const before = isLinking ? await store.getCard(cardId).catch(() => null) : null;
      const card = await store.updateCard(cardId, patch);
      if (columnId !== undefined) sync.cardMoved(slug, store, cardId, columnId);
      else if (isLinking && before?.marrowbyIssueKey !== marrowbyIssueKey) {
        sync.ticketLinked(slug, store, cardId);
      }
      return card;
    },
    async trashCard(cardId) {
      await store.trashCard(cardId);
      sync.cardMoved(slug, store, cardId, TRASH_COLUMN);
    },
    async removeColumn(columnId) {
      const before = await idsIn(columnId);
      await store.removeColumn(columnId);
      // Cards that are still in the column weren't trashed, so their tickets stay as they are.
      const left = before.length > 0 ? await idsIn(columnId) : [];
      for (const id of before) if (!left.includes(id)) sync.cardMoved(slug, store, id, TRASH_COLUMN);
    },
    async deleteCard(cardId) {
      await store.deleteCard(cardId);
      await sync.cardDeleted(slug, cardId);
    },
    async emptyTrash() {
      // Once the trash is empty, nothing tells which cards were in it.
      const before = await idsIn(TRASH_COLUMN);
      await store.emptyTrash();
      for (const id of before) await sync.cardDeleted(slug, id);
    },
  });
}
