import { createContext, use } from "react";

/** Whether somebody can see the settings of a project now. Many are open at once in the list of all projects. */
export const InView = createContext(true);

/** For a poll: what lies out of view rests. */
export function usePollWhileSeen(intervalMs: number): number | false {
  return use(InView) && intervalMs;
}
