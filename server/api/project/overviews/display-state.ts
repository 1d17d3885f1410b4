import { isInProgress, REVIEW_COLUMN } from "../../../../common/records/columns.js";
import type { SessionState } from "../../../../common/records/session.js";

/** "waiting" means that nobody works on the card yet. */
export type DisplayState = Exclude<SessionState, "idle"> | "waiting";

export interface CardActivity {
  columnId: string;
  /** The state of the card's session. Null if the card was never started. */
  state: SessionState | null;
  /** Whether an agent's terminal is open. */
  alive: boolean;
}

/** Returns the state that the list of active sessions shows for a card. */
export function sessionDisplayState({ columnId, state, alive }: CardActivity): DisplayState {
  const otherwise = state !== null || alive ? "review" : "waiting";
  if (columnId === REVIEW_COLUMN) return otherwise;
  if (state !== null && state !== "idle") return state;
  return isInProgress(columnId) ? "running" : otherwise;
}

export function showsInActiveSessions(columnId: string, alive: boolean, state: DisplayState): boolean {
  if (state === "completed" && !alive) return false;
  if (alive && state !== "paused") return true;
  return isInProgress(columnId) || columnId === REVIEW_COLUMN;
}
