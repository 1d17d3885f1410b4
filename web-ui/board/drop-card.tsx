/*
 * Turns a finished drag on the board into a change of the card: a drop in the same list reorders
 * it, a drop on the trash column trashes the card, and another drop moves it. A move to Done
 * continues with the question about the time spent. The caller gets nothing back, because the work
 * runs on after the function has returned.
 */
import { DONE_COLUMN, TRASH_COLUMN } from "../../common/records/columns.js";
import { orderAfterDrop } from "../kit/drag/drag-order.js";
import type { Drop } from "../kit/drag/drag-store.js";
import { errorSentence } from "../kit/error-sentence.js";
import { showToast } from "../kit/toast-store.js";
import { moveCard, reorderCards, trashCard } from "../shell/cards/move-card.js";
import type { ListedCard } from "../shell/cards/types.js";
import { completeCard } from "../shell/completion/complete-card.js";
import { mustLogTime } from "../shell/completion/time-log-gate.js";
import { tellUnmergedMove } from "../shell/completion/unmerged-move.js";
import { askInDialog } from "../shell/page-dialogs.js";
import { LogTimeDialog } from "../shell/time/log-time-dialog.js";
import type { TimeLogResult } from "../shell/time/types.js";

/** Takes all cards of the board, also those that a search hides: they keep their places. */
export function dropCard(slug: string, cards: readonly ListedCard[], drop: Drop): void {
  const card = cards.find(({ id }) => id === drop.id);
  if (!card) return;
  if (drop.list === drop.from) {
    const order = cards.filter(({ columnId }) => columnId === drop.list).map(({ id }) => id);
    void reorderCards(slug, drop.list, orderAfterDrop(order, card.id, drop));
  } else if (drop.list === TRASH_COLUMN) void trashCard(slug, card);
  else void moveAndLogTime(slug, card, drop.list);
}

async function moveAndLogTime(slug: string, card: ListedCard, toColumnId: string): Promise<void> {
  const answer = await moveCard(slug, card, toColumnId);
  // Without an answer from the move, nothing may be logged. Columns other than Done need no time.
  if (!answer || toColumnId !== DONE_COLUMN) return;
  // The card's time is asked for here, and only once.
  tellUnmergedMove(answer, card.title, () => completeCard(slug, card.id, { gate: async () => false }));
  if (!(await mustLogTime(slug, card))) return;
  // Skipping and cancelling both answer null. The move came first, so neither takes the card out
  // of Done.
  const logged = await askInDialog<TimeLogResult | null>((answer) => (
    <LogTimeDialog
      slug={slug}
      cardId={card.id}
      onSubmitted={answer}
      onSkipped={() => answer(null)}
      onCancel={() => answer(null)}
    />
  ));
  try {
    // The dialog answers before the logging itself has finished, so its failure surfaces only
    // here. After null there is nothing to wait for.
    await logged?.work;
  } catch (error) {
    const text = `Time logging failed: ${errorSentence(error)}. The card stays in Done.`;
    showToast(text, "error", { sticky: true, about: card.title });
  }
}
