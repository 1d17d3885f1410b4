import { notesData } from "../../../common/design-link.js";
import type { Card } from "../../../common/records/board.js";

/** Whether somebody of the team wrote a card's prompt, and not a client, a stranger, or the program. */
export function isWrittenByTeam({
  sourceEmail,
  linkedTask,
  notes,
}: Pick<Card, "sourceEmail" | "linkedTask" | "notes">): boolean {
  // Each card that was made of a client's comments notes which.
  return !sourceEmail && !linkedTask && notesData(notes).feedbackId === undefined;
}
