import { DONE_COLUMN } from "../../../common/records/columns.js";
import { refreshCards } from "../cards/card-lists.js";
import { notifyIfIdle } from "../cards/idle-card-notice.js";
import { type MoveAnswer, moveCard } from "../cards/move-card.js";
import type { ListedCard } from "../cards/types.js";
import { askInDialog } from "../page-dialogs.js";
import { LogTimeDialog } from "../time/log-time-dialog.js";
import type { TimeLogResult } from "../time/types.js";
import { completeCard, reportUnloggedTime } from "./complete-card.js";
import { reportStartedCards } from "./report-started-cards.js";
import { hasOpenTime, mustLogTime, type TimedCard } from "./time-log-gate.js";
import { reportUnmergedMove } from "./unmerged-move.js";

/**
 * Moves a card to another column for a user, and reports what the move didn't do, such as merging or starting an agent.
 */
export async function moveToColumn(slug: string, card: ListedCard, toColumnId: string): Promise<void> {
  const answer = await moveCard(slug, card, toColumnId);
  if (answer) await followMove(slug, card, toColumnId, { answer, timed: async () => card });
}

interface Moved {
  answer: MoveAnswer;
  /** Loads the card. Only called if its time may have to be logged. Returns null if it can't be loaded. */
  timed: () => Promise<TimedCard | null>;
}

/**
 * Call this after the user has moved a card, on any screen. Reloads the cards, and notifies the user of what the move
 * didn't do, such as merging or starting an agent. After a move to Done, also asks for the card's time.
 */
export async function followMove(
  slug: string,
  card: Pick<ListedCard, "id" | "title">,
  toColumnId: string,
  { answer, timed }: Moved,
): Promise<void> {
  void refreshCards();
  void notifyIfIdle(slug, card.id, toColumnId);
  if (toColumnId !== DONE_COLUMN) return;
  void reportStartedCards({ slug, taskId: card.id });
  reportUnmergedMove(answer, card.id, card.title, () =>
    completeCard(slug, card.id, { gate: async () => false }),
  );
  if (!(await hasOpenTime(slug, card.id)) || !(await mustLogTime(slug, await timed()))) return;
  const logged = await askInDialog<TimeLogResult | null>((answer) => (
    <LogTimeDialog
      slug={slug}
      cardId={card.id}
      onSubmitted={answer}
      onSkipped={() => answer(null)}
      onCancel={() => answer(null)}
    />
  ));
  if (logged) await reportUnloggedTime(slug, card.id, logged, " The card stays in Done.");
}
