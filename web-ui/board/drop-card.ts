import { TRASH_COLUMN } from "../../common/records/columns.js";
import { orderAfterDrop } from "../kit/drag/drag-order.js";
import type { Drop } from "../kit/drag/drag-store.js";
import { reorderCards, trashCards } from "../shell/cards/move-card.js";
import type { ListedCard } from "../shell/cards/types.js";
import { moveToColumn } from "../shell/completion/move-to-column.js";

/** `cards` must contain all cards of the board. Otherwise the new order would lack the cards that a search hides. */
export function dropCard(slug: string, cards: readonly ListedCard[], drop: Drop): void {
  const card = cards.find(({ id }) => id === drop.id);
  if (!card) return;
  if (drop.list === drop.from) {
    const order = cards.filter(({ columnId }) => columnId === drop.list).map(({ id }) => id);
    void reorderCards(slug, drop.list, orderAfterDrop(order, card.id, drop));
  } else if (drop.list === TRASH_COLUMN) void trashCards(slug, [card]);
  else void moveToColumn(slug, card, drop.list);
}
