import type { DeployRun } from "../../../../common/deploy/records.js";
import { longCall, type RpcInputs, server } from "../../../kit/rpc.js";
import { pageCache } from "../../../shell/page-cache.js";

export type StartInput = RpcInputs["deploy"]["start"];

/** The ids of sites whose last start may or may not have reached the team cloud. */
const uncertainStarts = new Set<string>();

/**
 * Starts a run. If the request fails, the run may have started anyway, so this looks for it and returns it. Otherwise
 * the next click would start a second one.
 */
export async function startRun(input: StartInput): Promise<DeployRun> {
  const { siteId } = input;
  if (uncertainStarts.has(siteId)) {
    const startedRun = await findStartedRun(input);
    uncertainStarts.delete(siteId);
    if (startedRun) return startedRun;
  }
  try {
    return await server.deploy.start.mutate(input, longCall);
  } catch (error) {
    uncertainStarts.add(siteId);
    const startedRun = await findStartedRun(input).catch(() => undefined);
    if (startedRun === undefined) throw error;
    uncertainStarts.delete(siteId);
    if (startedRun === null) throw error;
    return startedRun;
  } finally {
    void pageCache.deploy.activeRuns.invalidate();
  }
}

async function findStartedRun({ siteId, playbook, environment }: StartInput): Promise<DeployRun | null> {
  const runs = await server.deploy.activeRuns.query(undefined, longCall);
  const isWanted = (run: DeployRun) =>
    run.siteId === siteId && run.playbook === playbook && run.environment === environment;
  return runs.findLast(isWanted) ?? null;
}
