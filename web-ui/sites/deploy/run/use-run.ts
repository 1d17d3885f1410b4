import { useEffect, useEffectEvent, useReducer } from "react";
import type { DeployRun } from "../../../../common/deploy/records.js";
import { cloudRead, largeAnswer, rpc } from "../../../kit/rpc.js";
import { pageCache } from "../../../shell/page-cache.js";
import { untilAnswered } from "../until-answered.js";

const RUN_POLL_MS = 5_000;
const AUTO_ADVANCE_MS = 15_000;

/** Options for reading runs. The responses are large, because each run contains the list of all its files. */
export const runRead = { ...cloudRead, trpc: { ...largeAnswer, abortOnUnmount: true } };

/** Returns a run and all runs of its site, as the team cloud has them. */
export function useRun(siteId: string, runId: string) {
  const run = rpc.deploy.run.useQuery({ runId }, { ...runRead, refetchInterval: RUN_POLL_MS });
  const runs = rpc.deploy.runs.useQuery({ siteId }, { ...untilAnswered, ...runRead });
  const status = run.data?.status;
  useEffect(() => {
    if (!status) return;
    void pageCache.deploy.runs.invalidate({ siteId });
    if (status === "active") return;
    void pageCache.deploy.activeRuns.invalidate();
    // Read the sites again, because the team cloud has updated the site's entry, which says what is live now.
    void pageCache.coworker.listDeployedSites.invalidate();
  }, [status, siteId]);
  return { run, runs };
}

/**
 * Returns the current time. Renders again when a machine's claim on a step expires, because the next poll may come
 * seconds later.
 */
export function useTimeOfClaims(run: DeployRun | undefined): number {
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  const now = Date.now();
  const ends = (run?.steps ?? [])
    .filter(({ status, leaseUntil }) => status === "running" && leaseUntil !== null)
    .map(({ leaseUntil }) => Date.parse(leaseUntil ?? ""))
    .filter((end) => end > now);
  const next = ends.length > 0 ? Math.min(...ends) : null;
  useEffect(() => {
    if (next === null) return;
    const timer = setTimeout(drawAgain, next - Date.now() + 1);
    return () => clearTimeout(timer);
  }, [next]);
  return now;
}

/** Regularly checks a step that doesn't need the user. `idx` is null if there is nothing to check. */
export function useAutoAdvance(idx: number | null, check: (idx: number) => void): void {
  const onTick = useEffectEvent(check);
  useEffect(() => {
    if (idx === null) return;
    const timer = setInterval(() => onTick(idx), AUTO_ADVANCE_MS);
    return () => clearInterval(timer);
  }, [idx]);
}
