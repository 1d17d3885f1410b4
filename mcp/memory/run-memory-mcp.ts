import type { AppConfig } from "../../common/records/config.js";

interface MemoryMcpOptions {
  slug: string;
  /** Whether the tools for the project's agreed scope are there too. */
  scope: boolean;
}

/** Gives an agent the project's memory in the team cloud. Without that one the agent has no such tools. */
export async function runMemoryMcp(_config: AppConfig, _options: MemoryMcpOptions): Promise<void> {
  process.stderr.write("memory-mcp: cloud not configured; exiting.\n");
}
