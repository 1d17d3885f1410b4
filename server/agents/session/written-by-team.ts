import { MADE_OF_TASK } from "../../../common/made-of-task.js";
import type { Card } from "../../../common/records/board.js";
import { cardRequest } from "../../../common/reviews/card-request.js";

/** Checks whether a team member wrote a card's prompt, and not a client, a stranger or Plenara. */
export function isWrittenByTeam({
  sourceEmail,
  linkedTask,
  notes,
  prompt,
}: Pick<Card, "sourceEmail" | "linkedTask" | "notes" | "prompt">): boolean {
  // Also check the text, because a copy of a card that was made from a task no longer has the link to the task.
  const isMadeOfTask = prompt.trimStart().startsWith(MADE_OF_TASK);
  return !sourceEmail && !linkedTask && !isMadeOfTask && cardRequest({ notes }) === null;
}
