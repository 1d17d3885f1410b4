import {
  BACKLOG_COLUMN,
  DONE_COLUMN,
  isInProgress,
  REVIEW_COLUMN,
  TRASH_COLUMN,
} from "../../common/records/columns.js";

/**
 * Whether a card shows its terminal instead of its fields. `session` is undefined until it is loaded, and null if the
 * card has none. Until it is loaded, cards that may be in progress or in review show the terminal, because its history
 * takes longest to load.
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
