import type { Card } from "./records/board.js";

/** The id of a card's Teamwork task. An imported card only has it in its linked task. */
export function teamworkTaskOf({
  teamworkTicketId,
  linkedTask,
}: Pick<Card, "teamworkTicketId" | "linkedTask">): number | undefined {
  if (teamworkTicketId) return teamworkTicketId;
  return linkedTask?.provider === "teamwork" ? Number(linkedTask.id) || undefined : undefined;
}
