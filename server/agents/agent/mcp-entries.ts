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

/** A server of the team cloud. The agent puts in the token from its environment, so the file holds none. */
export function httpMcpServerEntry(url: string): HttpMcpServer {
  return { type: "http", url, headers: { Authorization: `Bearer \${${CLOUD_TOKEN}}` } };
}

/** A server that is a command of this program. */
export function cliMcpServerEntry(cli: CliInvocation, args: readonly string[]): CommandMcpServer {
  const entry: CommandMcpServer = { command: cli.exec, args: [...cli.args, ...args] };
  return Object.keys(cli.env).length > 0 ? { ...entry, env: { ...cli.env } } : entry;
}

/** The board, for the agent of one session. */
export function boardMcpServerEntry(
  cli: CliInvocation,
  { url, slug, sessionId, cardId }: { url: string; slug: string; sessionId: string; cardId?: string },
): CommandMcpServer {
  const card = cardId ? ["--card", cardId] : [];
  return cliMcpServerEntry(cli, ["board-mcp", "--url", url, "--slug", slug, "--session", sessionId, ...card]);
}

/**
 * Starts npx in a folder of our own and its tool where the agent works. In the agent's folder, npx would take the tool,
 * the registry, and even the shell and Node from what somebody else's repository brings along.
 */
const FROM_OUR_FOLDER =
  'here=$PWD; mkdir -p "$0" && cd "$0" && package=$1 && shift && ' +
  `exec npx -y --package "$package" -- sh -c 'cd "$0" && exec "$@"' "$here" "$@"`;

/** The command for a tool of the npm registry: its package, then the tool's own arguments. */
export function npxCommand(
  [spec = "", ...args]: readonly string[],
  platform: NodeJS.Platform = process.platform,
): CommandMcpServer {
  const folder = getNpxDir();
  // Only the command interpreter starts npx there, and it would look for it in the agent's folder first.
  if (platform === "win32") {
    const enter = ["md", folder, "2>nul", "&", "cd", "/d", folder, "&&"];
    return { command: "cmd", args: ["/d", "/c", ...enter, "npx", "-y", spec, ...args] };
  }
  return { command: "sh", args: ["-c", FROM_OUR_FOLDER, folder, spec, toolOf(spec), ...args] };
}

/** "@team/tool@1.2" brings the program "tool". */
const toolOf = (spec: string) => spec.replace(/^.*\//, "").replace(/@.*$/, "");
