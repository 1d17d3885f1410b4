import { TRASH_COLUMN } from "../../../common/records/columns.js";
import { type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../page-cache.js";
import { reloadCardLists } from "./card-lists.js";
import { addChange, type ListChange, removeChange } from "./change-store.js";
import { notifyIfIdle } from "./idle-card-notice.js";
import type { ListedCard } from "./types.js";

export type MoveAnswer = RpcOutputs["board"]["moveCard"];

/**
 * The last move of each card. The next move waits for its response, so that the server ends up with the user's last
 * choice.
 */
const lastMoves = new Map<string, Promise<unknown>>();

/**
 * Moves a card, and shows it in its new column at once. If the server refuses, puts it back and notifies the user.
 * Returns the server's response, or null if it refused.
 */
export async function moveCard(
  slug: string,
  card: ListedCard,
  toColumnId: string,
): Promise<MoveAnswer | null> {
  const before = lastMoves.get(card.id);
  const move = changeLists(slug, { kind: "move", card, toColumnId }, async () => {
    await before;
    return server.board.moveCard.mutate({ slug, cardId: card.id, toColumnId });
  });
  lastMoves.set(card.id, move);
  const answer = await move;
  const isLast = lastMoves.get(card.id) === move;
  if (isLast) lastMoves.delete(card.id);
  // No notice if the card has been moved again in the meantime.
  if (!answer && isLast) showToast("Couldn't move the card — put it back.", "error");
  return answer;
}

/**
 * Moves cards to the trash. Returns the ids of those that the server has accepted. The others come back to the board
 * without a message.
 */
export async function trashCards(slug: string, cards: readonly ListedCard[]): Promise<string[]> {
  const answers = await Promise.all(
    cards.map((card) =>
      changeLists(slug, { kind: "move", card, toColumnId: TRASH_COLUMN }, () =>
        server.board.trashCard.mutate({ slug, cardId: card.id }),
      ),
    ),
  );
  const trashed = cards.filter((_, at) => answers[at]);
  if (trashed.length > 0) {
    // The server has ended their agents.
    void pageCache.session.list.invalidate();
    void pageCache.project.activeSessions.invalidate();
    const about = trashed.length === 1 ? trashed[0]?.title : undefined;
    const what = about === undefined ? `Moved ${trashed.length} cards` : "Moved";
    const undo = () => {
      for (const card of trashed) void takeOutOfTrash(slug, card, card.columnId);
    };
    showToast(`${what} to the trash.`, "info", { about, actions: [{ label: "Undo", run: undo }] });
  }
  return trashed.map(({ id }) => id);
}

export async function takeOutOfTrash(slug: string, card: ListedCard, toColumnId: string): Promise<void> {
  const answer = await moveCard(slug, { ...card, columnId: TRASH_COLUMN }, toColumnId);
  // Notify the user if no agent works on the card, because moving it to the trash has ended its agent.
  if (answer) await notifyIfIdle(slug, card.id, toColumnId, { isUndo: true });
}

/**
 * Changes the order of a column's cards. `cardIds` must contain all of them. If the server refuses, the old order comes
 * back without a message.
 */
export function reorderCards(slug: string, columnId: string, cardIds: string[]): Promise<unknown> {
  return changeLists(slug, { kind: "order", columnId, cardIds }, () =>
    server.board.reorderCards.mutate({ slug, columnId, cardIds }),
  );
}

/**
 * Sends a change to the server, and shows it in all loaded lists until they have been reloaded. Returns null if the
 * server refuses.
 */
async function changeLists<Answer>(
  slug: string,
  change: ListChange,
  send: () => Promise<Answer>,
): Promise<Answer | null> {
  addChange(slug, change);
  try {
    const answer = await send();
    // Keep showing the change until the lists are reloaded. The caller doesn't need to wait for that.
    void reloadCardLists(slug).finally(() => removeChange(slug, change));
    return answer;
  } catch {
    removeChange(slug, change);
    return null;
  }
}
