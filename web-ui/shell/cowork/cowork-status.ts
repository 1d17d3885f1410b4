import type { CoworkerItem } from "../../../common/records/cowork.js";

/** Whether a Cowork item is being worked on, waits for the user or is finished. */
export type CoworkStatus = "running" | "needs-you" | "stalled" | "done" | "failed";

export const coworkStatusLabels: Record<CoworkStatus, string> = {
  running: "Working…",
  "needs-you": "Needs you",
  stalled: "Stalled",
  done: "Done",
  failed: "Failed",
};

/** The status of the board card that carries out an item. */
export interface LinkedCardStatus {
  columnId: string;
  sessionState?: string | null;
  /** Whether an agent continues a card that was done. */
  isResumed?: boolean;
}

type Item = Pick<CoworkerItem, "status" | "isUnseen"> & { type?: string };

export function coworkItemStatus(item: Item, card?: LinkedCardStatus | null): CoworkStatus {
  if (item.status === "failed") return "failed";
  if (item.isUnseen) return "needs-you";
  if (!card) return itemStatus(item.status);
  // A request to the developers waits for them and not for the user, whatever column its card is in.
  return item.type === "dev" && !isClosed(card) ? "running" : cardStatus(card);
}

const isClosed = ({ columnId, isResumed }: LinkedCardStatus) =>
  columnId === "trash" || (columnId === "done" && !isResumed);

function cardStatus(card: LinkedCardStatus): CoworkStatus {
  const { columnId, sessionState } = card;
  if (isClosed(card)) return "done";
  if (columnId === "review") return "needs-you";
  switch (sessionState) {
    case "running":
      return "running";
    case "review":
    case "completed":
      return "needs-you";
    case "paused":
    case "failed":
      return "stalled";
    default:
      return columnId === "in-progress" ? "running" : "needs-you";
  }
}

function itemStatus(status: string): CoworkStatus {
  if (status === "working" || status === "handed-off") return "running";
  return status === "ready" ? "needs-you" : "done";
}
