import { rpc } from "../../kit/rpc.js";
import { runRead } from "./run/use-run.js";

const ACTIVE_RUNS_POLL_MS = 15_000;

/** The runs under way, of all sites. One answer for the screen. */
export function useActiveRuns() {
  return rpc.deploy.activeRuns.useQuery(undefined, { ...runRead, refetchInterval: ACTIVE_RUNS_POLL_MS });
}
