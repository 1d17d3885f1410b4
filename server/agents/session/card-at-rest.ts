import type { Card } from "../../../common/records/board.js";
import { DONE_COLUMN, isInProgress, REVIEW_COLUMN } from "../../../common/records/columns.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { takenOverBy } from "../cards/card-owner.js";

// What happens when a card's agent has nothing to do or is gone. The agent's hooks, the end of its program and the
// server's regular maintenance all use this. If a colleague has continued a shared card, only the colleague's machine
// moves and completes it.

type Taken = Pick<SessionRecord, "takenAs"> | null;

/** The session's new state, and the column that the card moves to. */
export interface Rest {
  state: "review" | "paused";
  columnId?: typeof REVIEW_COLUMN;
}

export function cardAtRest(card: Readonly<Card>, session: Taken): Rest {
  const { columnId, autoComplete, autoReview } = card;
  const isBehind = columnId === REVIEW_COLUMN || columnId === DONE_COLUMN;
  if (!isBehind && !autoComplete && !autoReview) return { state: "paused" };
  const follows = isInProgress(columnId) && !takenOverBy(card, session?.takenAs);
  return { state: "review", ...(follows && { columnId: REVIEW_COLUMN }) };
}

/**
 * Checks whether a card should be completed automatically now. Only call this if its agent has answered, left nothing
 * running, and received all texts.
 */
export function completesItself(card: Readonly<Card>, session: Taken): boolean {
  const isOpen = isInProgress(card.columnId) || card.columnId === REVIEW_COLUMN;
  return card.autoComplete === true && isOpen && !takenOverBy(card, session?.takenAs);
}
