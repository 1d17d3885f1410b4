import { outsideLine } from "../outside/words.js";

/** Comes after the name of a team member. Only the team cloud decides who is one. */
export const TEAM_MARK = " (team)";

/** Removes the mark from a name, because a client could type it to pass for a team member. */
export function withoutTeamMark(name: string): string {
  return outsideLine(outsideLine(name).replace(/[(（[] ?team ?[)）\]]/gi, " "));
}
