/*
 * Serves the documentation tools over stdio. One access value, derived from the config, feeds both
 * routes a call can take: the cloud client and the request to the cloud's own tool server.
 * callDocsTool receives both routes as one service object.
 */
import type { AppConfig } from "../../common/records/config.js";
import { DocsCloudClient } from "../../server/cloud/docs/docs-cloud-client.js";
import { platformCloudConfig, usableCloud } from "../../server/store/cloud/platform-cloud-config.js";
import { callCloudTool } from "../call-cloud-tool.js";
import { createToolServer, serveStdio } from "../tool-server.js";
import { callDocsTool, type DocsService } from "./call-docs-tool.js";
import { DOCS_TOOLS } from "./docs-tools.js";

/** Gives an agent the documentation in the team cloud. Without a team cloud, the agent has no such tools. */
export async function runDocsMcp(config: AppConfig): Promise<void> {
  const access = usableCloud(platformCloudConfig(config));
  if (!access) {
    // Standard output carries the protocol messages of a stdio server, so notices for people go to
    // standard error.
    process.stderr.write("docs-mcp: cloud not configured; exiting.\n");
    return;
  }
  const service: DocsService = {
    client: new DocsCloudClient(access),
    askToolServer: (question) =>
      callCloudTool(access, {
        path: "/mcp/docs",
        service: "docs service",
        name: "get_library_docs",
        args: { ...question },
      }),
  };
  const server = createToolServer({
    name: "voxbury-docs",
    version: "0.1.0",
    tools: DOCS_TOOLS,
    call: (name, args) => callDocsTool(service, name, args),
  });
  await serveStdio(server);
}
