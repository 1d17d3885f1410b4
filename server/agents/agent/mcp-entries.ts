import type { CliInvocation } from "../../lib/self-invocation.js";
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

/** On Windows npx is a command script, which only the command interpreter starts. */
export function npxCommand(
  args: readonly string[],
  platform: NodeJS.Platform = process.platform,
): CommandMcpServer {
  if (platform === "win32") return { command: "cmd", args: ["/c", "npx", ...args] };
  return { command: "npx", args: [...args] };
}
