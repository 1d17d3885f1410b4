import { DONE_COLUMN, isInProgress, REVIEW_COLUMN } from "../../../common/records/columns.js";
import type { Tone } from "../../kit/tone.js";

export function columnTone(columnId: string): Tone {
  if (isInProgress(columnId)) return "running";
  if (columnId === REVIEW_COLUMN) return "review";
  return columnId === DONE_COLUMN ? "done" : "neutral";
}
