import type { Card } from "../../../common/records/board.js";
import { DONE_COLUMN, isInProgress, REVIEW_COLUMN } from "../../../common/records/columns.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { takenOverBy } from "../cards/card-owner.js";

// What follows when a card's agent has nothing to do, or is gone. Its hooks, the end of its program and the upkeep all go by
// this. Whoever has gone on with a shared card moves it, and completes it.

type Taken = Pick<SessionRecord, "takenAs"> | null;

/** What the session becomes, and where its card goes. */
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

/** Only for an agent that has answered, has left nothing running, and is owed nothing. */
export function completesItself(card: Readonly<Card>, session: Taken): boolean {
  const isOpen = isInProgress(card.columnId) || card.columnId === REVIEW_COLUMN;
  return card.autoComplete === true && isOpen && !takenOverBy(card, session?.takenAs);
}
