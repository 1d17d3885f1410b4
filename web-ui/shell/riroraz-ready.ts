import { useDependencyStatus } from "./dependency-status.js";

/** Whether this machine has the connector that reaches WordPress sites. True for as long as nobody knows. */
export function useIsRirorazReady(): boolean {
  const status = useDependencyStatus();
  return !status || status.pending || !status.problems.some(({ id }) => id === "riroraz");
}
