import type { SessionRecord } from "./records/session.js";

/**
 * Whether an agent was told something that it is not through with. Pausing it, a power cut or putting its card back end
 * the agent and not its turn: whoever brings it back has it go on.
 */
export function isTurnOpen({
  turn,
  isMarked,
  state,
}: Pick<SessionRecord, "turn" | "isMarked" | "state">): boolean {
  if (turn) return turn === "open";
  // Sessions from before this was noted only tell what their agent did last.
  return !isMarked && state === "running";
}
