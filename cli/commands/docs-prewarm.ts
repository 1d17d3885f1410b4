/*
 * Requests documentation keywords ahead of use, for one project or for all, and prints how many
 * were requested. Nothing is requested without a usable cloud.
 */
import type { AppConfig } from "../../common/records/config.js";
import { backfillDocsPrewarm } from "../../server/boot/jobs/docs-prewarm.js";
import { platformCloudConfig, usableCloud } from "../../server/store/cloud/platform-cloud-config.js";
import { ProjectRegistry } from "../../server/store/projects/project-registry.js";
import { findProject } from "../find-project.js";
import { print } from "../output.js";

export async function prewarmDocs(config: AppConfig, { slug }: { slug?: string }): Promise<void> {
  if (!usableCloud(platformCloudConfig(config))) {
    return print("Cloud is not configured. Enable it in Settings → Connections → Voxbury.");
  }
  // Turns what the user typed into the project's real slug. Without one, `only` stays undefined
  // and the job isn't narrowed to a project.
  const only = slug && (await findProject(slug, await new ProjectRegistry().listWithSlugs())).slug;
  const { requested, projects } = await backfillDocsPrewarm(config, { only });
  print(`docs-prewarm: ${requested} keyword(s) across ${projects} project(s) requested.`);
}
