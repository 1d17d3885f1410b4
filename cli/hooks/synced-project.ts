import { runsInProject } from "../../server/agents/session/hooks/runs-inside.js";
import type { CloudAccess } from "../../server/store/context.js";
import { openContext } from "../open-context.js";
import { startUp } from "../start-up.js";
import { hookFolder } from "./payload.js";

/**
 * The team cloud for a hook of a project that is kept there. Null when there is none, and for an agent that works
 * elsewhere: a hook that was copied into another checkout must not report to this project.
 */
export async function openSyncedProject(slug: string, commandPath: string): Promise<CloudAccess | null> {
  await startUp(commandPath);
  const context = await openContext();
  const cloud = context.getCloudConfig();
  if (!cloud) return null;
  const project = await context.registry.get(slug);
  if (!project?.cloudSynced) return null;
  const sessions = await (await context.getSessionManager(slug)).list();
  return (await runsInProject(hookFolder(), project.repoPath, Object.values(sessions))) ? cloud : null;
}
