import { rpc } from "../kit/rpc.js";

/** Right after a start, the server is still looking. */
const PENDING_POLL_MS = 5000;

/** Which tools this machine lacks: read once, as soon as the server knows. */
export function useDependencyStatus() {
  return rpc.dependencies.status.useQuery(undefined, {
    staleTime: Number.POSITIVE_INFINITY,
    refetchOnWindowFocus: false,
    refetchInterval: ({ state }) => (state.data?.pending ? PENDING_POLL_MS : false),
  }).data;
}
