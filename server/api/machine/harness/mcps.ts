import { isObject, type JsonObject, ownEntries } from "../../../../common/json.js";
import { runClaude } from "../../../agents/agent/agent-run.js";
import { claudeUserFile } from "../../../agents/agent/claude-settings.js";
import { npxCommand } from "../../../agents/agent/mcp-entries.js";
import { errorMessage } from "../../../lib/log.js";
import { readJsonFile } from "../../../store/json-file.js";

export interface RequiredMcp {
  name: string;
  /** The server's package in the npm registry, followed by the server's own arguments. */
  args: readonly string[];
  /** An environment variable that the server needs. If it isn't set, the server isn't registered. */
  requiresEnv?: string;
  /** What doesn't work without the server. */
  neededFor: string;
}

/** The MCP servers that the team's sessions rely on. */
export const REQUIRED_MCPS: readonly RequiredMcp[] = [
  {
    name: "chrome-devtools",
    args: ["chrome-devtools-mcp@latest"],
    neededFor:
      "the DNA visual checks (rendered contrast, mobile menu) and the Google Ads chips, which drive a real browser. " +
      "Without it those checks silently do not run and report a pass.",
  },
  {
    name: "context7",
    args: ["@upstash/context7-mcp"],
    neededFor: "library documentation lookups, which CLAUDE.md requires before writing against any API.",
  },
];

export interface McpEnsureResult {
  installed: string[];
  alreadyPresent: string[];
  failed: { name: string; error: string }[];
  skipped: { name: string; reason: string }[];
}

interface McpAccess {
  /** Null if the agent didn't answer. */
  listInstalled(): Promise<string[] | null>;
  /** Registers a server. Replaces its older registration, if there is one. */
  addMcp(entry: RequiredMcp): Promise<void>;
  /**
   * Checks whether an earlier version registered the server in such a way that a repository could replace the server's
   * program.
   */
  isOutdated?(entry: RequiredMcp): Promise<boolean>;
}

const LIST_LIMIT_MS = 30_000;
const ADD_LIMIT_MS = 120_000;
const ERROR_CHARACTERS = 200;

/** Returns the arguments after `claude mcp` that register a server. */
export function registerArgs(
  { name, args }: Pick<RequiredMcp, "name" | "args">,
  platform: NodeJS.Platform = process.platform,
): string[] {
  const server = npxCommand(args, platform);
  return ["add", "--scope", "user", name, "--", server.command, ...server.args];
}

/** Returns the server's name. A plugin's server has two: "plugin:x:docs" is also called "docs". */
export function parseMcpListLine(line: string): string[] {
  const end = line.indexOf(": ");
  const name = end === -1 ? "" : line.slice(0, end).trim();
  if (!name) return [];
  const own = name.startsWith("plugin:") ? (name.split(":").at(-1) ?? "").trim() : "";
  return own ? [name, own] : [name];
}

export async function installedMcpNames(): Promise<string[] | null> {
  const { exitCode, stdout } = await runClaude(["mcp", "list"], { timeoutMs: LIST_LIMIT_MS });
  return exitCode === 0 ? stdout.split("\n").flatMap(parseMcpListLine) : null;
}

/** Compares the exact command, because any other registration with this name is the user's own. */
async function isOutdated({ name, args }: RequiredMcp): Promise<boolean> {
  const settings = await readJsonFile<JsonObject>(claudeUserFile());
  const [, server] = ownEntries(settings?.mcpServers).find(([known]) => known === name) ?? [];
  if (!isObject(server) || !Array.isArray(server.args)) return false;
  const words = [server.command, ...server.args].join("\0");
  const earlier = ["npx", "-y", ...args];
  return [earlier, ["cmd", "/c", ...earlier]].some((each) => each.join("\0") === words);
}

async function addMcp(entry: RequiredMcp): Promise<void> {
  if (await isOutdated(entry)) {
    await runClaude(["mcp", "remove", entry.name, "--scope", "user"], { timeoutMs: ADD_LIMIT_MS });
  }
  const run = await runClaude(["mcp", ...registerArgs(entry)], { timeoutMs: ADD_LIMIT_MS });
  if (run.exitCode !== 0)
    throw new Error(run.stderr.trim() || run.stdout.trim() || `claude mcp add: ${run.end}`);
}

/** Registers missing servers, and replaces outdated registrations. Removes nothing else. */
export async function ensureHarnessMcps(
  entries: readonly RequiredMcp[] = REQUIRED_MCPS,
  env: NodeJS.ProcessEnv = process.env,
  door: McpAccess = { listInstalled: installedMcpNames, addMcp, isOutdated },
): Promise<McpEnsureResult> {
  const result: McpEnsureResult = { installed: [], alreadyPresent: [], failed: [], skipped: [] };
  const present = await door.listInstalled();
  for (const entry of entries) {
    const { name, requiresEnv } = entry;
    if (!present) result.skipped.push({ name, reason: "the claude CLI could not be read" });
    else if (present.includes(name) && !(await door.isOutdated?.(entry))) result.alreadyPresent.push(name);
    else if (requiresEnv && !env[requiresEnv])
      result.skipped.push({ name, reason: `${requiresEnv} is not set` });
    else {
      try {
        await door.addMcp(entry);
        result.installed.push(name);
      } catch (error) {
        result.failed.push({ name, error: errorMessage(error).trim().slice(0, ERROR_CHARACTERS) });
      }
    }
  }
  return result;
}

/** Describes the result in one line, for the log and the command line. */
export function describeMcpEnsure(
  { installed, alreadyPresent, failed, skipped }: McpEnsureResult,
  entries: readonly RequiredMcp[] = REQUIRED_MCPS,
): string {
  const use = (name: string) => {
    const entry = entries.find((known) => known.name === name);
    return entry ? ` — this is what runs ${entry.neededFor}` : "";
  };
  const parts = [
    ...(installed.length > 0 ? [`installed ${installed.join(", ")}`] : []),
    ...(alreadyPresent.length > 0 ? [`${alreadyPresent.join(", ")} already present`] : []),
    ...skipped.map(({ name, reason }) => `${name} skipped (${reason})`),
    ...failed.map(({ name, error }) => `${name} FAILED (${error})${use(name)}`),
  ];
  return parts.join("; ") || "nothing to do";
}
