import type { SessionRecord } from "./records/session.js";

/**
 * Whether the agent still has something to do. The turn stays open if the agent is paused, the power fails or the card
 * goes back to the backlog. The next agent then continues it.
 */
export function isTurnOpen({
  turn,
  isMarked,
  state,
}: Pick<SessionRecord, "turn" | "isMarked" | "state">): boolean {
  if (turn) return turn === "open";
  // Older sessions don't record turns, only their agent's last state.
  return !isMarked && state === "running";
}
