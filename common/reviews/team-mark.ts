import { outsideLine } from "../outside/words.js";

/** Stands behind the name of whoever belongs to the team. Nobody but the team cloud says who does. */
export const TEAM_MARK = " (team)";

/** A name without what its owner may have put there to pass for one of the team. */
export function withoutTeamMark(name: string): string {
  return outsideLine(outsideLine(name).replace(/[(（[] ?team ?[)）\]]/gi, " "));
}
