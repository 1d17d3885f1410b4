import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { isObject } from "../../../common/json.js";
import { readJsonFile } from "../../store/json-file.js";
import { claudeUserFile } from "./claude-settings.js";
import { listMcpServers, type McpServer, mcpServersInFiles } from "./mcp-discovery.js";

/** The MCP server through which agents control a browser. All sessions get this version. */
export const BROWSER_DEVTOOLS_PACKAGE = "chrome-devtools-mcp@1.13.0";

const SERVER = "chrome-devtools";

let answer: boolean | null = null;

/**
 * Asks the agent whether its user has a browser-devtools server, which can take ten seconds. Called when the server
 * starts, so that no card waits for it. The answer is kept until the process ends.
 */
export async function detectBrowserDevtools(): Promise<void> {
  answer = includesDevtools(await listMcpServers());
}

/**
 * Returns whether the user has a browser-devtools server. Until `detectBrowserDevtools` has an answer, this only
 * searches the user's own files, which don't list servers of plugins.
 */
export async function hasBrowserDevtools(): Promise<boolean> {
  return answer ?? includesDevtools(await mcpServersInFiles());
}

function includesDevtools(servers: readonly McpServer[]): boolean {
  return servers.some(({ name }) => `:${name.toLowerCase()}`.endsWith(`:${SERVER}`));
}

/**
 * Returns the flags that choose the browser to start. Searches the user's settings for the `lookupPaths`, then the
 * `.mcp.json` files in them, then the user's settings for all projects. If none of them chooses a browser, uses Chrome,
 * or Chromium if Chrome is missing.
 */
export async function chromeDevtoolsLaunchArgs(
  lookupPaths: readonly string[],
  platform: NodeJS.Platform = process.platform,
): Promise<string[]> {
  const user = await readJsonFile<JsonSettings>(claudeUserFile());
  const projects = isObject(user?.projects) ? user.projects : {};
  for (const path of lookupPaths) {
    const flags = browserFlags(Object.hasOwn(projects, path) ? projects[path] : null);
    if (flags.length > 0) return flags;
  }
  for (const path of lookupPaths) {
    const flags = browserFlags(await readJsonFile<JsonSettings>(join(path, ".mcp.json")));
    if (flags.length > 0) return flags;
  }
  const flags = browserFlags(user);
  return flags.length > 0 ? flags : chromiumExecutableArgs(platform);
}

interface JsonSettings {
  projects?: unknown;
}

const FLAGS = ["--executablePath", "--executable-path", "-e", "--channel"];

/** Finds the devtools server in some settings, and returns those of its arguments that choose a browser. */
function browserFlags(settings: unknown): string[] {
  const servers = isObject(settings) && isObject(settings.mcpServers) ? settings.mcpServers : {};
  const server = Object.hasOwn(servers, SERVER) ? servers[SERVER] : null;
  const args: unknown[] = isObject(server) && Array.isArray(server.args) ? server.args : [];
  const kept: string[] = [];
  for (let at = 0; at < args.length; at++) {
    const arg = args[at];
    if (typeof arg !== "string") continue;
    const value = args[at + 1];
    if (FLAGS.some((flag) => arg.startsWith(`${flag}=`))) kept.push(arg);
    else if (FLAGS.includes(arg) && typeof value === "string" && !value.startsWith("-")) {
      kept.push(arg, value);
      at++;
    }
  }
  return kept;
}

const CHROME: Partial<Record<NodeJS.Platform, string>> = {
  linux: "/opt/google/chrome/chrome",
  darwin: "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
};
const MAC_CHROMIUM = "/Applications/Chromium.app/Contents/MacOS/Chromium";

/**
 * If Chrome is missing, returns the flags for an installed Chromium, because the devtools server doesn't find that by
 * itself.
 */
export function chromiumExecutableArgs(
  platform: NodeJS.Platform = process.platform,
  searchPath = process.env.PATH ?? "",
  exists: (path: string) => boolean = existsSync,
): string[] {
  const chrome = CHROME[platform];
  if (!chrome || exists(chrome)) return [];
  const folders = searchPath.split(delimiter).filter(Boolean);
  const programs =
    platform === "darwin"
      ? [MAC_CHROMIUM]
      : ["chromium", "chromium-browser"].flatMap((name) => folders.map((folder) => join(folder, name)));
  const chromium = programs.find(exists);
  return chromium ? ["--executablePath", chromium] : [];
}
