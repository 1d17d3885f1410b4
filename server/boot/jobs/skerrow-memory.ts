import type { AppConfig } from "../../../common/records/config.js";
import { type SkerrowSyncResult, syncSkerrow } from "../../cloud/skerrow/sync-skerrow.js";
import { errorMessage, log, logWarning } from "../../lib/log.js";
import { platformCloudConfig, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import { isBoundToBrain } from "../../store/projects/cloud-binding.js";
import { type ProjectWithSlug, readProjects } from "../../store/projects/project-metas.js";
import { mapInParallel } from "../../store/trust/map-in-parallel.js";

const TAG = "backfill-skerrow";

interface BackfillOptions {
  sync?: typeof syncSkerrow;
  concurrency?: number;
}

/** Uploads to the team cloud what agents remembered with the retired memory tool. */
export async function backfillSkerrowMemory(
  config: AppConfig,
  { sync = syncSkerrow, concurrency = 3 }: BackfillOptions = {},
): Promise<{ projects: number; synced: number; failed: number }> {
  const cloud = usableCloud(platformCloudConfig(config));
  if (!cloud) return { projects: 0, synced: 0, failed: 0 };
  const projects = (await readProjects().catch(() => [])).filter(
    (project) =>
      isBoundToBrain(project, cloud.workersUrl) && project.repoPath && project.syncSkerrow !== false,
  );
  const syncOne = async ({ slug, repoPath }: ProjectWithSlug) => {
    try {
      return report(slug, await sync({ slug, repoPath, cloud }));
    } catch (error) {
      logWarning(TAG, `sync threw for ${slug}: ${errorMessage(error)}`);
      return false;
    }
  };
  const results = await mapInParallel(projects, Math.max(1, concurrency), syncOne);
  const synced = results.filter(Boolean).length;
  const failed = projects.length - synced;
  if (projects.length > 0) {
    const failures = failed > 0 ? `, ${failed} failed` : "";
    log(TAG, `done: ${synced}/${projects.length} projects synced${failures}`);
  }
  return { projects: projects.length, synced, failed };
}

/** Logs the result for one project, and returns whether it succeeded. */
function report(slug: string, { total, sent, enqueued, deduped, error }: SkerrowSyncResult): boolean {
  if (error) {
    logWarning(TAG, `${slug}: ${error} (${sent}/${total} snippets reached the server)`);
    return false;
  }
  if (sent > 0) {
    log(TAG, `${slug}: ${sent}/${total} snippets sent, ${enqueued} queued, ${deduped} already known`);
  }
  return true;
}
