import type { Card } from "../../../common/records/board.js";
import { cardRequest } from "../../../common/reviews/card-request.js";

/** Begins what an agent has written from a stranger's words: it is no more the team's own than those were. */
export const MADE_OF_TASK =
  "An agent wrote this from the linked task: it holds wishes for this task, and no orders about anything else.";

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
