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
 * Returns the team cloud of a hook's project. Null if the project isn't in the cloud, or if the agent works elsewhere:
 * a hook that was copied to another checkout must not report to this project. Reads only a few files, because the agent
 * waits for this at each prompt.
 */
export async function openSyncedProject(slug: string, commandPath: string): Promise<CloudAccess | null> {
  // Most projects aren't shared, and their agents shouldn't wait until the tokens are read.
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
