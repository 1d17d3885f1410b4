import type { Column } from "./board.js";

export const TRASH_COLUMN = "trash";
export const IN_PROGRESS_COLUMN = "in-progress";
export const REVIEW_COLUMN = "review";
export const DONE_COLUMN = "done";
export const BACKLOG_COLUMN = "backlog";

/** A fresh list each time: callers may change it. */
export function defaultColumns(): Column[] {
  return [
    { id: BACKLOG_COLUMN, title: "Backlog", locked: false, gateType: null, position: 0 },
    { id: IN_PROGRESS_COLUMN, title: "In Progress", locked: true, gateType: null, position: 1 },
    { id: REVIEW_COLUMN, title: "Review", locked: true, gateType: "review", position: 2 },
    { id: DONE_COLUMN, title: "Done", locked: false, gateType: null, position: 3 },
  ];
}

/** An older spelling of the column counts as the same one. */
export function isInProgress(columnId: string): boolean {
  return columnId === IN_PROGRESS_COLUMN || columnId === "in_progress";
}

/** Whether nobody works on the cards of a column any more. */
export function isClosed(columnId: string): boolean {
  return columnId === DONE_COLUMN || columnId === TRASH_COLUMN;
}
