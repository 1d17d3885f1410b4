/** Which status a ticket takes as its card goes through the board; null leaves it where it is. */
export interface TicketStatusMap {
  /** By column id. */
  columns: Record<string, string | null>;
  /** For a card in the backlog that gets a ticket. */
  newCard?: string | null;
  /** While the card's session is paused. */
  paused?: string | null;
}

/** Holds for every project without a map of its own. */
export const DEFAULT_STATUS_MAP: TicketStatusMap = {
  columns: {
    backlog: "Planned",
    "in-progress": "In Progress",
    review: "Under Review",
    done: "Done",
    trash: null,
  },
  newCard: "To Do",
  paused: "Planned",
};
