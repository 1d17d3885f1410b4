import { runsInProject } from "../../server/agents/session/hooks/runs-inside.js";
import { platformCloudConfig, usableCloud } from "../../server/store/cloud/platform-cloud-config.js";
import { loadConfig } from "../../server/store/config.js";
import type { CloudAccess } from "../../server/store/context.js";
import { findProject } from "../../server/store/projects/project-metas.js";
import { ProjectRegistry } from "../../server/store/projects/project-registry.js";
import { SessionManager } from "../../server/store/sessions/session-manager.js";
import { startUp } from "../start-up.js";
import { hookFolder } from "./payload.js";

/**
 * The team cloud for a hook of a project that is kept there. Null when there is none, and for an agent that works
 * elsewhere: a hook that was copied into another checkout must not report to this project. The agent waits for this
 * with each prompt, so it takes no more than the few files that say so.
 */
export async function openSyncedProject(slug: string, commandPath: string): Promise<CloudAccess | null> {
  // Most projects are nobody else's. Their agents don't wait until tokens are read.
  if (!(await findProject(slug))?.cloudSynced) return null;
  await startUp(commandPath);
  const config = await loadConfig();
  const cloud = usableCloud(platformCloudConfig(config));
  if (!cloud) return null;
  const project = await new ProjectRegistry(async () => config.cloud?.workersUrl).get(slug);
  if (!project?.cloudSynced) return null;
  const sessions = await new SessionManager(slug).list();
  return (await runsInProject(hookFolder(), project.repoPath, Object.values(sessions))) ? cloud : null;
}
