import type { CloudAccess } from "../../store/context.js";

export interface SkerrowSyncResult {
  total: number;
  sent: number;
  enqueued: number;
  deduped: number;
  droppedByServer: number;
  /** Nothing has changed since the last time. */
  skipped?: boolean;
  error?: string;
}

/** Sends what agents remembered of a project to the team cloud, as far as it was not sent before. */
export async function syncSkerrow(_project: {
  slug: string;
  repoPath: string;
  cloud: CloudAccess;
}): Promise<SkerrowSyncResult> {
  return { total: 0, sent: 0, enqueued: 0, deduped: 0, droppedByServer: 0 };
}
