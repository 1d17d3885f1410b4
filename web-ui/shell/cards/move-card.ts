import { TRASH_COLUMN } from "../../../common/records/columns.js";
import { type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { readListsAnew } from "./card-lists.js";
import { addChange, type ListChange, removeChange } from "./change-store.js";
import { tellIdleCard } from "./idle-card-notice.js";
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

/** A refusal tells nothing: the card comes back. Gives the ids of those that are in the trash. */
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
  // Its agent has ended with the move into the trash.
  if (answer) await tellIdleCard(slug, card.id, toColumnId);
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
