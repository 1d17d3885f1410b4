/*
 * Reads the state of a project's brain sync from the server, asking again every minute at most
 * through `usePollWhileSeen`.
 */
import { rpc } from "../../../kit/rpc.js";
import type { ProjectRecord } from "../groups.js";
import { usePollWhileSeen } from "../in-view.js";

const POLL_MS = 60_000;

export function useBrainStatus({ id }: ProjectRecord) {
  const refetchInterval = usePollWhileSeen(POLL_MS);
  return rpc.project.brainSyncStatus.useQuery({ slug: id }, { retry: false, refetchInterval });
}

/**
 * Only an explicit `false` counts as no sync. While the status is loading or couldn't be read,
 * this returns true.
 */
export function useHasBrainSync(project: ProjectRecord): boolean {
  return useBrainStatus(project).data?.enabled !== false;
}
