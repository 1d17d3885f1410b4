import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import { Server } from "@modelcontextprotocol/sdk/server/index.js";
import { ErrorCode, McpError, ResultSchema } from "@modelcontextprotocol/sdk/types.js";
import { storedMarrowbyCredentials } from "../../server/store/tokens/marrowby.js";
import { serveStdio } from "../tool-server.js";
import { createTokenFetch } from "./token-fetch.js";

const FORWARDED = ["tools/list", "tools/call"];
const CONNECT_LIMIT_MS = 10_000;
/** The agent decides how long it waits, so this is the longest time that a timer can be set to. */
const NO_LIMIT_MS = 2 ** 31 - 1;

/** Gives an agent the ticket service's own tools. */
export async function runMarrowbyMcp(url: string): Promise<void> {
  const proxy = await createMarrowbyProxy(url, process.env.MARROWBY_API_TOKEN?.trim() ?? "");
  await serveStdio(proxy.server);
  // Close the connection, because the service's open event stream would keep this process alive after the agent has
  // ended.
  await proxy.close();
}

export async function createMarrowbyProxy(
  url: string,
  token: string,
): Promise<{ server: Server; close(): Promise<void> }> {
  const report = (line: string) => process.stderr.write(`marrowby-mcp: ${line}\n`);
  const fetchFn = createTokenFetch({ url, token, stored: storedMarrowbyCredentials, report });
  const remote = new Client({ name: "plenara-marrowby-proxy", version: "1.0.0" });
  const transport = new StreamableHTTPClientTransport(new URL(url), { fetch: fetchFn });
  await remote.connect(transport, { timeout: CONNECT_LIMIT_MS });

  const { name = "Marrowby", version = "0" } = remote.getServerVersion() ?? {};
  const instructions = remote.getInstructions();
  const server = new Server(
    { name, version },
    { capabilities: { tools: {} }, ...(instructions && { instructions }) },
  );
  // Don't use the library's handlers for tools, because they would drop unknown fields, and reject what doesn't match a
  // tool's own schema.
  server.fallbackRequestHandler = async ({ method, params }, { signal }) => {
    if (!FORWARDED.includes(method)) throw new McpError(ErrorCode.MethodNotFound, "Method not found");
    return remote.request({ method, params }, ResultSchema, { timeout: NO_LIMIT_MS, signal });
  };
  return { server, close: () => remote.close() };
}
