import { rpc } from "../kit/rpc.js";

const READ_ONCE = { staleTime: Number.POSITIVE_INFINITY, refetchOnWindowFocus: false };

/** Whether this machine has the connector that reaches WordPress sites. True for as long as nobody knows. */
export function useIsRirorazReady(): boolean {
  const status = rpc.dependencies.status.useQuery(undefined, READ_ONCE).data;
  return !status || status.pending || !status.problems.some(({ id }) => id === "riroraz");
}
