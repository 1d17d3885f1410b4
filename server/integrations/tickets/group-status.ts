import type { Card } from "../../../common/records/board.js";
import {
  BACKLOG_COLUMN,
  IN_PROGRESS_COLUMN,
  isInProgress,
  REVIEW_COLUMN,
} from "../../../common/records/columns.js";
import { statusForColumn, type TicketStatusMap } from "./status-map.js";

/**
 * Returns the status of a ticket that several cards may work on: it shows the most active card. `status` is what the
 * ticket would get for this card alone, and `others` are the ticket's other open cards. Null if the ticket keeps its
 * status.
 */
export function groupStatus(
  map: TicketStatusMap | null,
  columnId: string,
  status: string | null,
  others: readonly Pick<Card, "columnId">[],
): string | null {
  if (isInProgress(columnId) || others.length === 0) return status;
  const columns = [columnId, ...others.map((card) => card.columnId)];
  if (columns.some(isInProgress)) return statusForColumn(map, IN_PROGRESS_COLUMN);
  if (columns.includes(REVIEW_COLUMN)) return statusForColumn(map, REVIEW_COLUMN);
  if (!columns.includes(BACKLOG_COLUMN) || columnId === BACKLOG_COLUMN) return status;
  return statusForColumn(map, BACKLOG_COLUMN);
}
