import { rpc } from "../kit/rpc.js";

/** Polls while the server is still checking the tools, which it does right after its start. */
const PENDING_POLL_MS = 5000;

/** Returns which tools are missing on this machine. Polls only until the server has checked them. */
export function useDependencyStatus() {
  return rpc.dependencies.status.useQuery(undefined, {
    staleTime: Number.POSITIVE_INFINITY,
    refetchOnWindowFocus: false,
    refetchInterval: ({ state }) => (state.data?.pending ? PENDING_POLL_MS : false),
  }).data;
}
