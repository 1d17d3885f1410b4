import { finished } from "node:stream/promises";
import { Server } from "@modelcontextprotocol/sdk/server/index.js";
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js";
import {
  CallToolRequestSchema,
  type CallToolResult,
  ListToolsRequestSchema,
  type Tool,
} from "@modelcontextprotocol/sdk/types.js";
import { errorMessage } from "../server/lib/log.js";

export interface ToolServerOptions {
  name: string;
  version: string;
  tools: readonly Tool[];
  /** Returns the result's text, or a complete result. If it throws, the error's message becomes an error result. */
  call(name: string, args: Record<string, unknown>): Promise<string | CallToolResult>;
}

/** Far more than the longest text that a tool accepts, even with every character escaped. */
const LONGEST_MESSAGE_BYTES = 64 * 1024 * 1024;

export function createToolServer({ name, version, tools, call }: ToolServerOptions): Server {
  const server = new Server({ name, version }, { capabilities: { tools: {} } });
  server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: [...tools] }));
  server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
    try {
      const result = await call(params.name, params.arguments ?? {});
      return typeof result === "string" ? textResult(result) : result;
    } catch (error) {
      return { ...textResult(errorMessage(error)), isError: true };
    }
  });
  return server;
}

/**
 * Serves the agent that started this process, until its input ends. Load all modules before calling this, because a
 * build may replace the program's files while it runs. Don't end the process by force afterwards, because it still
 * sends the answers to earlier calls.
 */
export async function serveStdio(server: Server): Promise<void> {
  const limits = { maxBufferSize: LONGEST_MESSAGE_BYTES };
  await server.connect(new StdioServerTransport(process.stdin, process.stdout, limits));
  // A broken input counts as ended.
  await finished(process.stdin, { writable: false }).catch(() => undefined);
}

function textResult(text: string): CallToolResult {
  return { content: [{ type: "text", text }] };
}
