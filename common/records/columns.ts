import type { Column } from "./board.js";

export const TRASH_COLUMN = "trash";
export const IN_PROGRESS_COLUMN = "in-progress";
export const REVIEW_COLUMN = "review";
export const DONE_COLUMN = "done";
export const BACKLOG_COLUMN = "backlog";

/** Returns a new list each time, because callers may change it. */
export function defaultColumns(): Column[] {
  return [
    { id: BACKLOG_COLUMN, title: "Backlog", locked: false, gateType: null, position: 0 },
    { id: IN_PROGRESS_COLUMN, title: "In Progress", locked: true, gateType: null, position: 1 },
    { id: REVIEW_COLUMN, title: "Review", locked: true, gateType: "review", position: 2 },
    { id: DONE_COLUMN, title: "Done", locked: false, gateType: null, position: 3 },
  ];
}

/** Also accepts an older spelling of the id. */
export function isInProgress(columnId: string): boolean {
  return columnId === IN_PROGRESS_COLUMN || columnId === "in_progress";
}

/** Whether the column's cards are finished or in the trash. */
export function isClosed(columnId: string): boolean {
  return columnId === DONE_COLUMN || columnId === TRASH_COLUMN;
}
