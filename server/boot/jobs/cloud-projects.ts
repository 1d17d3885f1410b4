import type { AppConfig } from "../../../common/records/config.js";
import { cloudFetch } from "../../store/cloud/cloud-fetch.js";
import {
  platformCloudConfig,
  usableCloud,
  withoutTrailingSlashes,
} from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";
import { changeMeta, readProjects } from "../../store/projects/project-metas.js";

const LIST_LIMIT_MS = 5_000;

/**
 * Brings what this machine believes about its projects in the team cloud in line with the cloud's own list. The start
 * waits for it: afterwards it is settled which board each project has.
 */
export async function backfillCloudProjects(config: AppConfig): Promise<void> {
  const cloud = usableCloud(platformCloudConfig(config));
  const listed = cloud && (await listedSlugs(cloud));
  if (!listed) return;
  const identity = withoutTrailingSlashes(cloud.workersUrl);
  for (const { slug, cloudSynced, cloudBrain } of await readProjects().catch(() => [])) {
    if (cloudBrain && cloudBrain !== identity) continue;
    if (cloudSynced !== true) continue;
    const isListed = listed.has(slug);
    if (isListed && cloudBrain === identity) continue;
    await changeMeta(slug, (meta) => {
      if (isListed) meta.cloudBrain = identity;
      else meta.cloudSynced = false;
    }).catch(() => undefined);
  }
}

/** Null when the cloud does not say. */
async function listedSlugs(cloud: CloudAccess): Promise<Set<unknown> | null> {
  try {
    const response = await cloudFetch(cloud, `${withoutTrailingSlashes(cloud.workersUrl)}/api/projects`, {
      signal: AbortSignal.timeout(LIST_LIMIT_MS),
    });
    const projects: unknown = response.ok ? await response.json() : null;
    if (!Array.isArray(projects)) return null;
    return new Set(projects.map((project: unknown) => Reflect.get(Object(project), "slug")));
  } catch {
    return null;
  }
}
