import type { AppConfig } from "../../common/records/config.js";

/** Gives an agent the documentation that the team cloud keeps. Without that one the agent has no such tools. */
export async function runDocsMcp(_config: AppConfig): Promise<void> {
  process.stderr.write("docs-mcp: cloud not configured; exiting.\n");
}
