import type { AppConfig } from "../../common/records/config.js";
import { MemoryCloudClient } from "../../server/cloud/memory/memory-cloud-client.js";
import { platformCloudConfig, usableCloud } from "../../server/store/cloud/platform-cloud-config.js";
import { callCloudTool } from "../call-cloud-tool.js";
import { createToolServer, serveStdio } from "../tool-server.js";
import { callMemoryTool } from "./call-memory-tool.js";
import { memoryMcpTools, SCOPE_TOOLS } from "./memory-tools.js";

interface MemoryMcpOptions {
  slug: string;
  /** Whether the agent also gets the tools for the project's agreed scope. */
  scope: boolean;
}

/** Gives an agent the project's memory in the team cloud. Without a team cloud, the agent has no such tools. */
export async function runMemoryMcp(config: AppConfig, { slug, scope }: MemoryMcpOptions): Promise<void> {
  const access = usableCloud(platformCloudConfig(config));
  if (!access) {
    process.stderr.write("memory-mcp: cloud not configured; exiting.\n");
    return;
  }
  const client = new MemoryCloudClient(access);
  const server = createToolServer({
    name: "plenara-memory",
    version: "1.0.0",
    tools: memoryMcpTools(scope),
    async call(name, args) {
      if (!SCOPE_TOOLS.some((tool) => tool.name === name)) return callMemoryTool(client, slug, name, args);
      if (!scope) throw new Error("The scope tools are not available to this agent.");
      const path = `/mcp/memory/${encodeURIComponent(slug)}`;
      return callCloudTool(access, { path, service: "scope service", name, args });
    },
  });
  await serveStdio(server);
}
