import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { useEffect, useRef } from "react";
import type { DeployRun } from "../../../common/deploy/records.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { longCall, type RpcOutputs, rpc, server } from "../../kit/rpc.js";
import { portionsOf } from "../../shell/cowork/cowork-cards.js";
import { pageCache } from "../../shell/page-cache.js";
import { useSettled } from "../../shell/use-settled.js";
import { untilAnswered } from "./until-answered.js";
import { useActiveRuns } from "./use-active-runs.js";

const RIGHT_FRESH_MS = 60_000;
const ACCESS_FRESH_MS = 300_000;
/** The server accepts at most this many sites in a request. */
const MAX_ASKED = 500;

interface ListedSite {
  id: string;
  status?: string | null;
}

/** Returns what the column "Deploy" shows for the listed sites. */
export function useSiteDeploys(sites: readonly ListedSite[]) {
  const right = rpc.deploy.mayDeploy.useQuery(undefined, {
    ...untilAnswered,
    staleTime: RIGHT_FRESH_MS,
  });
  const mayDeploy = right.data?.canDeploySites ?? null;
  const listed = sites.filter(({ status }) => status !== "retired").map(({ id }) => id);
  // Wait until the user pauses typing into the search field, because each new list sends a request.
  const siteIds = useSettled(listed.join("\n")).split("\n").filter(Boolean);
  const access = useQuery({
    ...untilAnswered,
    queryKey: ["site-access", siteIds],
    queryFn: ({ signal }) => readAccess(siteIds, signal),
    enabled: mayDeploy === true && siteIds.length > 0,
    staleTime: ACCESS_FRESH_MS,
    placeholderData: keepPreviousData,
  });
  const rightFailure = useReadFailure(right);
  const accessFailure = useReadFailure(access);
  const active = useActiveRuns().data;
  useSitesAfterRuns(active);
  return {
    mayDeploy,
    access: access.data ?? {},
    failure: rightFailure ?? accessFailure,
    /** The active runs, by site id. If a site has several, only the last one in the list is used. */
    runs: new Map((active ?? []).map((run) => [run.siteId, run])),
  };
}

async function readAccess(
  siteIds: readonly string[],
  signal: AbortSignal,
): Promise<RpcOutputs["deploy"]["rowAccess"]> {
  const answers = portionsOf(siteIds, MAX_ASKED).map((portion) =>
    server.deploy.rowAccess.query({ siteIds: portion }, { ...longCall, signal }),
  );
  return Object.assign({}, ...(await Promise.all(answers)));
}

/** Reads the sites again when a run has ended, because the team cloud has then changed the site's entry. */
function useSitesAfterRuns(active: readonly DeployRun[] | undefined): void {
  const before = useRef<readonly DeployRun[]>([]);
  useEffect(() => {
    if (!active) return;
    const hasEnded = before.current.some(({ id }) => !active.some((run) => run.id === id));
    before.current = active;
    if (hasEnded) void pageCache.coworker.listDeployedSites.invalidate();
  }, [active]);
}
