import { MADE_OF_TASK } from "../../../common/made-of-task.js";
import type { Card } from "../../../common/records/board.js";
import { cardRequest } from "../../../common/reviews/card-request.js";

/** Whether somebody of the team wrote a card's prompt, and not a client, a stranger, or the program. */
export function isWrittenByTeam({
  sourceEmail,
  linkedTask,
  notes,
  prompt,
}: Pick<Card, "sourceEmail" | "linkedTask" | "notes" | "prompt">): boolean {
  // A copy of a card has its words, and no link any more.
  const isMadeOfTask = prompt.trimStart().startsWith(MADE_OF_TASK);
  return !sourceEmail && !linkedTask && !isMadeOfTask && cardRequest({ notes }) === null;
}
