import type { AppConfig } from "../../../common/records/config.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { DocsCloudClient } from "../../cloud/docs/docs-cloud-client.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { isSilence } from "../../store/cloud/cloud-error.js";
import { platformCloudConfig, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";
import { readProjects } from "../../store/projects/project-metas.js";

type DocsClient = Pick<DocsCloudClient, "resolve">;

interface PrewarmOptions {
  /** The slug of the only project whose documentation to request. Defaults to all projects. */
  only?: string;
  clientFactory?: (cloud: CloudAccess) => DocsClient;
}

/**
 * Asks the team cloud to read the documentation for the projects' keywords in advance, so that agents don't have to
 * wait for it.
 */
export async function backfillDocsPrewarm(
  config: AppConfig,
  { only, clientFactory = (cloud) => new DocsCloudClient(cloud) }: PrewarmOptions = {},
): Promise<{ projects: number; requested: number }> {
  const counts = { projects: 0, requested: 0 };
  const cloud = usableCloud(platformCloudConfig(config));
  if (!cloud) return counts;
  const client = clientFactory(cloud);
  for (const { slug, context7Keywords = [] } of await readProjects().catch(() => [])) {
    if ((only !== undefined && slug !== only) || !hasKeywords(context7Keywords)) continue;
    const { requested, isSilent } = await prewarmKeywords(client, context7Keywords);
    counts.projects++;
    counts.requested += requested;
    if (isSilent) break;
  }
  return counts;
}

function hasKeywords(keywords: ProjectMeta["context7Keywords"]): boolean {
  return Array.isArray(keywords) && keywords.length > 0;
}

export async function prewarmKeywords(
  client: DocsClient,
  keywords: readonly unknown[],
): Promise<{ requested: number; ok: number; isSilent: boolean }> {
  const counts = { requested: 0, ok: 0, isSilent: false };
  for (const keyword of keywords) {
    if (typeof keyword !== "string" || !keyword.trim()) continue;
    counts.requested++;
    try {
      await client.resolve(keyword);
      counts.ok++;
    } catch (error) {
      logWarning("docs-prewarm", `resolve failed for ${keyword}: ${errorMessage(error)}`);
      // If the cloud doesn't answer, stop, because every further keyword would wait just as long.
      if (isSilence(error)) return { ...counts, isSilent: true };
    }
  }
  return counts;
}
