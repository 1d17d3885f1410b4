import { listMcpServers } from "../../agents/agent/mcp-discovery.js";
import { listAgentSkills } from "../../agents/installed/list-agent-skills.js";
import { listSlashCommands } from "../../agents/installed/list-slash-commands.js";
import type { ServerContext } from "../context.js";

interface Project {
  slug: string;
}

export async function listAvailableCommands(ctx: ServerContext, project: Project) {
  return listSlashCommands(await folderOf(ctx, project));
}

export async function listAvailableMcps(ctx: ServerContext, project: Project) {
  return listMcpServers(await folderOf(ctx, project));
}

export async function listAvailableSkills(ctx: ServerContext, project: Project) {
  return listAgentSkills(await folderOf(ctx, project));
}

/**
 * Returns the project's folder. Null if it has none or doesn't exist. The lists then only contain what the user has in
 * all projects.
 */
async function folderOf({ registry }: ServerContext, { slug }: Project): Promise<string | null> {
  return (await registry.get(slug))?.repoPath || null;
}
