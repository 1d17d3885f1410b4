import { rpc } from "../../kit/rpc.js";
import { runRead } from "./run/use-run.js";

const ACTIVE_RUNS_POLL_MS = 15_000;

/** Returns the active runs of all sites. All components share one request. */
export function useActiveRuns() {
  return rpc.deploy.activeRuns.useQuery(undefined, { ...runRead, refetchInterval: ACTIVE_RUNS_POLL_MS });
}
