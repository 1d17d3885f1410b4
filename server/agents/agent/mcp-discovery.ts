import { join } from "node:path";
import { ownEntries } from "../../../common/json.js";
import { claudeConfigDir } from "../../lib/claude-config-dir.js";
import { isFresh } from "../../lib/fresh.js";
import { readJsonFile, readStateFile } from "../../store/json-file.js";
import { runClaude } from "./agent-run.js";
import { claudeUserFile } from "./claude-settings.js";

/** Where a server was found: in the agent's own list, or in one of the files that the agent reads. */
export type McpServerSource = "claude-cli" | "user-config" | "user-settings" | "project";

export interface McpServer {
  name: string;
  source: McpServerSource;
}

/**
 * How long to wait for the agent's list of servers. Rather long, because the agent first checks whether each server
 * works.
 */
const LIST_LIMIT_MS = 10_000;
const REFRESH_AFTER_MS = 5 * 60_000;

/**
 * The MCP servers that this process knows. `clearMcpCache` replaces the whole object, so that a lookup that is still
 * running can't bring back old servers.
 */
interface Knowledge {
  servers?: McpServer[];
  takenAtMs: number;
  lookup?: Promise<McpServer[]>;
}

let knowledge: Knowledge = { takenAtMs: 0 };

export function clearMcpCache(): void {
  knowledge = { takenAtMs: 0 };
}

/** Returns the user's MCP servers, from memory if they are known. Updates an old list in the background. */
export async function listMcpServers(projectFolder?: string | null): Promise<McpServer[]> {
  const known = knowledge;
  if (!known.servers || !isFresh(known.takenAtMs, REFRESH_AFTER_MS)) {
    known.lookup ??= lookUp(known, projectFolder).finally(() => {
      known.lookup = undefined;
    });
    // Ignore a failed update, because the old list is still usable. Without an old list, the caller gets the error.
    known.lookup.catch(() => undefined);
  }
  return known.servers ?? known.lookup ?? [];
}

async function lookUp(known: Knowledge, projectFolder: string | null | undefined): Promise<McpServer[]> {
  const servers = await discoverMcpServers(projectFolder);
  // Only remember what the agent itself listed. If the servers come from files, ask the agent again next time.
  if (servers.some(({ source }) => source === "claude-cli")) {
    known.servers = servers;
    known.takenAtMs = Date.now();
  }
  return servers;
}

/** Asks the agent for its MCP servers. If it names none, searches the files of the user and the project. */
export async function discoverMcpServers(projectFolder?: string | null): Promise<McpServer[]> {
  const listed = await mcpListFromCli();
  if (listed.length > 0) return listed;
  const found = await mcpServersInFiles(projectFolder);
  if (found.length === 0) await Promise.all(userFiles().map(([path]) => assertReadable(path)));
  return found;
}

/** Throws if a file can't be read, because it might name servers. Otherwise we would report that there are none. */
async function assertReadable(path: string): Promise<void> {
  await readStateFile(path).catch(() => {
    throw new Error(`${path} could not be read, so nobody can tell which MCP servers there are.`);
  });
}

async function mcpListFromCli(): Promise<McpServer[]> {
  const { exitCode, stdout } = await runClaude(["mcp", "list"], { timeoutMs: LIST_LIMIT_MS });
  return exitCode === 0 ? sorted(parseMcpList(stdout).map((name) => [name, "claude-cli"])) : [];
}

/**
 * Matches a line of the agent's list. In "plugin:x:docs: npx docs - ✓ Connected", the server's name is "plugin:x:docs".
 */
const LISTED_SERVER = /^(.+?):\s+.+\s-\s/;

function parseMcpList(text: string): string[] {
  return text.split("\n").flatMap((line) => LISTED_SERVER.exec(line)?.[1]?.trim() || []);
}

const userFiles = (): [path: string, source: McpServerSource][] => [
  [claudeUserFile(), "user-config"],
  [join(claudeConfigDir(), "settings.json"), "user-settings"],
];

export async function mcpServersInFiles(projectFolder?: string | null): Promise<McpServer[]> {
  const files = userFiles();
  if (projectFolder) files.push([join(projectFolder, ".mcp.json"), "project"]);
  const found = await Promise.all(
    files.map(async ([path, source]) => {
      const file = await readJsonFile<{ mcpServers?: unknown }>(path);
      return ownEntries(file?.mcpServers).map(([name]): [string, McpServerSource] => [name, source]);
    }),
  );
  return sorted(found.flat());
}

/** Sorts servers by name. If several have the same name, the last one counts, as it does for the agent. */
function sorted(found: readonly [name: string, source: McpServerSource][]): McpServer[] {
  return [...new Map(found)]
    .map(([name, source]) => ({ name, source }))
    .sort((a, b) => a.name.localeCompare(b.name));
}
