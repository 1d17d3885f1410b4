import { rpc } from "../kit/rpc.js";

/** Right after its start, the server is still checking the tools. */
const PENDING_POLL_MS = 5000;

/** Returns which tools are missing on this machine. Loaded only once, as soon as the server knows. */
export function useDependencyStatus() {
  return rpc.dependencies.status.useQuery(undefined, {
    staleTime: Number.POSITIVE_INFINITY,
    refetchOnWindowFocus: false,
    refetchInterval: ({ state }) => (state.data?.pending ? PENDING_POLL_MS : false),
  }).data;
}
