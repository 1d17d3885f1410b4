import type { Card } from "./records/board.js";

/** The Teamwork task of a card. One that was imported knows it by its link. */
export function teamworkTaskOf({
  teamworkTicketId,
  linkedTask,
}: Pick<Card, "teamworkTicketId" | "linkedTask">): number | undefined {
  if (teamworkTicketId) return teamworkTicketId;
  return linkedTask?.provider === "teamwork" ? Number(linkedTask.id) || undefined : undefined;
}
