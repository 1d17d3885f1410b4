import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { ensureMode, replaceFile } from "../../lib/atomic-write.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { type CliInvocation, cliInvocation, hasCliCommand } from "../../lib/self-invocation.js";
import { withHome } from "../../lib/typed-folder.js";
import { platformCloudConfig, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import { ensureDir } from "../../store/json-file.js";
import { getDataDir } from "../../store/paths.js";
import { marrowbyCredentials } from "../../store/tokens/marrowby.js";
import type { AgentsContext, DesignServices } from "../context.js";
import {
  BROWSER_DEVTOOLS_PACKAGE,
  chromeDevtoolsLaunchArgs,
  hasBrowserDevtools,
} from "./browser-devtools.js";
import {
  boardMcpServerEntry,
  cliMcpServerEntry,
  httpMcpServerEntry,
  type McpServerEntry,
  npxCommand,
} from "./mcp-entries.js";

/** Determines which MCP servers a card's agent gets. */
export interface TaskMcpContext {
  slug: string;
  cloudEnabled: boolean;
  cloudSynced: boolean;
  cli: CliInvocation;
  mcpTransport: "http" | "stdio";
  /** The team cloud's address. Empty if none is set up. */
  workersUrl: string;
  /** Folders whose settings may choose the browser to start. */
  browserLookupPaths: string[];
  /** The ticket service's address, if it's set up. */
  marrowby?: string;
  /** The script of riroraz's MCP server, for cards that use it. */
  rirorazServerPath?: string;
  /** The local server's address, if the agent may use the board. */
  board?: string;
  studio?: { url: string; workspace: string };
}

const STUDIO_SKILLS = ["dna", "fennick"];

export async function buildTaskMcpContext(
  ctx: Pick<AgentsContext, "config" | "port"> & { designs: Pick<DesignServices, "resolveStudioClient"> },
  slug: string,
  project: Pick<ProjectMeta, "cloudSynced" | "repoPath">,
  card?: Pick<Card, "skills"> | null,
  workspace?: string | null,
): Promise<TaskMcpContext> {
  const { config, port } = ctx;
  const cloud = platformCloudConfig(config);
  const skills = card?.skills ?? [];
  // Use the port that this process listens on, because the configured one may belong to another program.
  const board = config.boardMcp !== false && port > 0 ? `http://127.0.0.1:${port}` : undefined;
  const wantsStudio = board && workspace && STUDIO_SKILLS.some((skill) => skills.includes(skill));
  const hasStudio = wantsStudio && !("error" in (await ctx.designs.resolveStudioClient()));
  return {
    slug,
    cloudEnabled: usableCloud(cloud) !== null,
    cloudSynced: project.cloudSynced === true,
    cli: cliInvocation(),
    mcpTransport: cloud?.mcpTransport ?? "http",
    workersUrl: cloud?.workersUrl ?? "",
    browserLookupPaths: [workspace ?? "", project.repoPath].filter(Boolean),
    marrowby: marrowbyCredentials(config)?.baseUrl,
    rirorazServerPath: skills.includes("riroraz")
      ? withHome(config.rirorazServerPath?.trim() ?? "") || undefined
      : undefined,
    board,
    studio: hasStudio ? { url: board, workspace } : undefined,
  };
}

export function getMcpOverridesDir(): string {
  return join(getDataDir(), "mcp-overrides");
}

export function taskMcpConfigPath(taskId: string): string {
  return join(getMcpOverridesDir(), `${assertPlainName(taskId, "task id")}.json`);
}

/** Writes the file that lists the MCP servers of a card's agent. Returns its path, or null if there are none. */
export async function writeTaskMcpConfig(taskId: string, context: TaskMcpContext): Promise<string | null> {
  const path = taskMcpConfigPath(taskId);
  const mcpServers = Object.fromEntries(await serversOf(taskId, context));
  if (Object.keys(mcpServers).length === 0) return null;
  await ensureDir(getMcpOverridesDir());
  await ensureMode(getMcpOverridesDir(), 0o700).catch(() => undefined);
  await replaceFile(path, JSON.stringify({ mcpServers }, null, 2), { mode: 0o600 });
  return path;
}

export async function removeTaskMcpConfig(taskId: string): Promise<void> {
  await rm(taskMcpConfigPath(taskId), { force: true }).catch(() => undefined);
}

/**
 * Returns the MCP servers for a card's agent. Leaves out those whose command this build doesn't have, because the agent
 * would wait for them.
 */
async function serversOf(taskId: string, context: TaskMcpContext): Promise<[string, McpServerEntry][]> {
  const { slug, cli, marrowby, board, studio, rirorazServerPath } = context;
  const servers: [string, McpServerEntry][] = [];
  const addOwn = (name: string, [command = "", ...args]: string[]) => {
    if (hasCliCommand(command)) servers.push([name, cliMcpServerEntry(cli, [command, ...args])]);
  };

  if (await hasBrowserDevtools()) {
    const flags = await chromeDevtoolsLaunchArgs(context.browserLookupPaths);
    servers.push(["chrome-devtools", npxCommand([BROWSER_DEVTOOLS_PACKAGE, "--isolated", ...flags])]);
  }
  if (context.cloudEnabled) {
    const base = withoutTrailingSlashes(context.workersUrl);
    const isHttp = context.mcpTransport === "http" && base !== "";
    const addCloud = (name: string, path: string, command: string[]) => {
      if (isHttp) servers.push([name, httpMcpServerEntry(`${base}/mcp/${path}`)]);
      else addOwn(name, command);
    };
    if (context.cloudSynced) {
      addCloud("memory", `memory/${encodeURIComponent(slug)}`, ["memory-mcp", "--slug", slug]);
    }
    addCloud("docs", "docs", ["docs-mcp"]);
  }
  if (marrowby) {
    addOwn("marrowby", ["marrowby-mcp", "--url", `${marrowby}/mcp`]);
    addOwn("marrowby-card", ["marrowby-card-mcp", "--slug", slug, "--task-id", taskId]);
  }
  if (board && hasCliCommand("board-mcp")) {
    servers.push([
      "board",
      boardMcpServerEntry(cli, { url: board, slug, sessionId: taskId, cardId: taskId }),
    ]);
  }
  if (studio) addOwn("studio", ["studio-mcp", "--url", studio.url, "--worktree", studio.workspace]);
  if (rirorazServerPath) servers.push(["riroraz", { command: "node", args: [rirorazServerPath] }]);
  return servers;
}
