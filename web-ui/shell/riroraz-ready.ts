import { useDependencyStatus } from "./dependency-status.js";

/** Whether this machine has the connector for WordPress sites. True while that isn't known. */
export function useIsRirorazReady(): boolean {
  const status = useDependencyStatus();
  return !status || status.pending || !status.problems.some(({ id }) => id === "riroraz");
}
