import { createContext, use } from "react";

/** Whether the user can see a project's settings right now. In the list of all projects, many can be open at once. */
export const InView = createContext(true);

/** Returns the interval of a poll. False while the settings are out of view. */
export function usePollWhileSeen(intervalMs: number): number | false {
  return use(InView) && intervalMs;
}
