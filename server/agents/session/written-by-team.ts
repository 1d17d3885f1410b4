import type { Card } from "../../../common/records/board.js";
import { cardRequest } from "../../../common/reviews/card-request.js";

/** Whether somebody of the team wrote a card's prompt, and not a client, a stranger, or the program. */
export function isWrittenByTeam({
  sourceEmail,
  linkedTask,
  notes,
}: Pick<Card, "sourceEmail" | "linkedTask" | "notes">): boolean {
  return !sourceEmail && !linkedTask && cardRequest({ notes }) === null;
}
