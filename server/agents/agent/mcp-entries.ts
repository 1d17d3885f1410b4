import type { CliInvocation } from "../../lib/self-invocation.js";
import { getNpxDir } from "../../store/paths.js";
import { CLOUD_TOKEN } from "./agent-env.js";

/** A server that the agent starts itself. */
export interface CommandMcpServer {
  command: string;
  args: string[];
  env?: Record<string, string>;
}

export interface HttpMcpServer {
  type: "http";
  url: string;
  headers: { Authorization: string };
}

export type McpServerEntry = CommandMcpServer | HttpMcpServer;

/**
 * Returns the entry for a server of the team cloud. It contains no token, because the agent inserts that from its
 * environment.
 */
export function httpMcpServerEntry(url: string): HttpMcpServer {
  return { type: "http", url, headers: { Authorization: `Bearer \${${CLOUD_TOKEN}}` } };
}

/** Returns the entry for a server that is a command of Plenara. */
export function cliMcpServerEntry(cli: CliInvocation, args: readonly string[]): CommandMcpServer {
  const entry: CommandMcpServer = { command: cli.exec, args: [...cli.args, ...args] };
  return Object.keys(cli.env).length > 0 ? { ...entry, env: { ...cli.env } } : entry;
}

/** Returns the entry for the board's server. Each session has its own, which knows the session and its card. */
export function boardMcpServerEntry(
  cli: CliInvocation,
  { url, slug, sessionId, cardId }: { url: string; slug: string; sessionId: string; cardId?: string },
): CommandMcpServer {
  const card = cardId ? ["--card", cardId] : [];
  return cliMcpServerEntry(cli, ["board-mcp", "--url", url, "--slug", slug, "--session", sessionId, ...card]);
}

/**
 * Starts npx in a folder of ours, and its tool in the agent's folder. If npx ran in the agent's folder, a stranger's
 * repository there could replace the tool, the registry, and even the shell and Node.
 */
const FROM_OUR_FOLDER =
  'here=$PWD; mkdir -p "$0" && cd "$0" && package=$1 && shift && ' +
  `exec npx -y --package "$package" -- sh -c 'cd "$0" && exec "$@"' "$here" "$@"`;

/** Returns the command for a tool from the npm registry. Takes the package, then the tool's own arguments. */
export function npxCommand(
  [spec = "", ...args]: readonly string[],
  platform: NodeJS.Platform = process.platform,
): CommandMcpServer {
  const folder = getNpxDir();
  // On Windows only cmd.exe can start npx. It searches the current folder first, so change to our own folder before
  // that.
  if (platform === "win32") {
    const enter = ["md", folder, "2>nul", "&", "cd", "/d", folder, "&&"];
    return { command: "cmd", args: ["/d", "/c", ...enter, "npx", "-y", spec, ...args] };
  }
  return { command: "sh", args: ["-c", FROM_OUR_FOLDER, folder, spec, toolOf(spec), ...args] };
}

/** Returns the program that a package contains: "tool" for "@team/tool@1.2". */
const toolOf = (spec: string) => spec.replace(/^.*\//, "").replace(/@.*$/, "");
