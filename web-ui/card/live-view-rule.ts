import {
  BACKLOG_COLUMN,
  DONE_COLUMN,
  isInProgress,
  REVIEW_COLUMN,
  TRASH_COLUMN,
} from "../../common/records/columns.js";

/**
 * Whether a card shows its terminal, or its fields. What is not known yet counts for the terminal: its history is what
 * takes longest to come. A card without a session (null) has none.
 */
export function isLiveView(
  session: { state: string; alive: boolean } | null | undefined,
  columnId: string | undefined,
): boolean {
  if (session?.state === "running" && session.alive) return true;
  if (columnId && [BACKLOG_COLUMN, DONE_COLUMN, TRASH_COLUMN].includes(columnId)) return false;
  if (session !== undefined) return session !== null && session.state !== "idle";
  return !columnId || columnId === REVIEW_COLUMN || isInProgress(columnId);
}
