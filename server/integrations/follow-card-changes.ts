/*
 * Wraps a board store so that card changes made through the wrapper also reach the ticket sync.
 * Each method lets the store make the change first and reports it afterwards, so a change that
 * throws is not reported. The followers receive the inner store, so what they write through it
 * doesn't come back here as a new report.
 */
import { TRASH_COLUMN } from "../../common/records/columns.js";
import type { BoardStore } from "../store/board/board-store.js";
import type { TicketStatusSync } from "./tickets/ticket-status-sync.js";
import { watchedBoard } from "./watched-board.js";

/** Returns a wrapper around the store that also reports each change that a card's ticket may have to follow. */
export function followCardChanges(
  store: BoardStore,
  slug: string,
  followers: Pick<TicketStatusSync, "cardMoved" | "ticketLinked" | "cardDeleted">,
): BoardStore {
  // A column that can't be read counts as empty, so a failed read doesn't stop the store's own
  // operation.
  const idsIn = async (columnId: string) => {
    const cards = await store.getCards(columnId).catch(() => []);
    return cards.map(({ id }) => id);
  };
  return watchedBoard(store, {
    async createCard(input, dedupeKey) {
      const card = await store.createCard(input, dedupeKey);
      if (card.marrowbyIssueKey) followers.ticketLinked(slug, store, card.id);
      return card;
    },
    async moveCard(cardId, columnId) {
      await store.moveCard(cardId, columnId);
      followers.cardMoved(slug, store, cardId, columnId);
    },
    async updateCard(cardId, patch) {
      const { columnId, marrowbyIssueKey } = patch;
      // A patch with a column is reported as a move only, so the old key matters just for patches
      // without one. It must be read before the update, or a repeated key would look the same as a
      // new one.
      const isLinking = columnId === undefined && marrowbyIssueKey;
      const before = isLinking ? await store.getCard(cardId).catch(() => null) : null;
      const card = await store.updateCard(cardId, patch);
      if (columnId !== undefined) followers.cardMoved(slug, store, cardId, columnId);
      else if (isLinking && before?.marrowbyIssueKey !== marrowbyIssueKey) {
        followers.ticketLinked(slug, store, cardId);
      }
      return card;
    },
    async trashCard(cardId) {
      await store.trashCard(cardId);
      followers.cardMoved(slug, store, cardId, TRASH_COLUMN);
    },
    async removeColumn(columnId) {
      const before = await idsIn(columnId);
      await store.removeColumn(columnId);
      // Reads the column again, because only cards that have left it are reported. If it held a
      // and b and still holds b, only a is reported as moved to the trash.
      const left = before.length > 0 ? await idsIn(columnId) : [];
      for (const id of before) if (!left.includes(id)) followers.cardMoved(slug, store, id, TRASH_COLUMN);
    },
    async deleteCard(cardId) {
      await store.deleteCard(cardId);
      await followers.cardDeleted(slug, cardId);
    },
    async emptyTrash() {
      // The ids have to be read first, because the emptied trash can no longer name its cards.
      const before = await idsIn(TRASH_COLUMN);
      await store.emptyTrash();
      for (const id of before) await followers.cardDeleted(slug, id);
    },
  });
}
