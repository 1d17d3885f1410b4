import { createContext, use } from "react";

/**
 * Whether the user can see a project's settings right now. Many projects can be open at once in the list, and those out
 * of view don't poll.
 */
export const InView = createContext(true);

/** Returns the interval of a poll. False while the settings are out of view. */
export function usePollWhileSeen(intervalMs: number): number | false {
  return use(InView) && intervalMs;
}
