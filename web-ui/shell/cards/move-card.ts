import { TRASH_COLUMN } from "../../../common/records/columns.js";
import { type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { readListsAnew } from "./card-lists.js";
import { addChange, type ListChange, removeChange } from "./change-store.js";
import type { ListedCard } from "./types.js";

export type MoveAnswer = RpcOutputs["board"]["moveCard"];

/** By card: its last move is sent when the one before has been answered, so that the server ends where the user did. */
const lastMoves = new Map<string, Promise<unknown>>();

/**
 * Shows the card in its new column at once, and puts it back with a notice if the server refuses. Gives the answer once
 * the server has it there, else null.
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
  // A later move has put the card elsewhere already.
  if (!answer && isLast) showToast("Couldn't move the card — put it back.", "error");
  return answer;
}

/** A refusal tells nothing: the card comes back. */
export function trashCard(slug: string, card: ListedCard): Promise<unknown> {
  return changeLists(slug, { kind: "move", card, toColumnId: TRASH_COLUMN }, () =>
    server.board.trashCard.mutate({ slug, cardId: card.id }),
  );
}

/** Takes all cards of the column. A refusal tells nothing: the old order comes back. */
export function reorderCards(slug: string, columnId: string, cardIds: string[]): Promise<unknown> {
  return changeLists(slug, { kind: "order", columnId, cardIds }, () =>
    server.board.reorderCards.mutate({ slug, columnId, cardIds }),
  );
}

/** Lies over whatever the polls bring, until the lists were read after the answer. */
async function changeLists<Answer>(
  slug: string,
  change: ListChange,
  send: () => Promise<Answer>,
): Promise<Answer | null> {
  addChange(slug, change);
  try {
    const answer = await send();
    // The caller need not wait for that.
    void readListsAnew(slug).finally(() => removeChange(slug, change));
    return answer;
  } catch {
    removeChange(slug, change);
    return null;
  }
}
