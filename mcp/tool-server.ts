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
  /** Gives the result's text, or a whole result. The message of what it throws becomes an error result. */
  call(name: string, args: Record<string, unknown>): Promise<string | CallToolResult>;
}

/** Far above the longest texts that a tool takes, with every character escaped. */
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
 * Serves the agent that started this process, until its input ends. Answers to what came before still go out then,
 * since only they keep the process alive; ending it by force would lose them. Load everything before: a build may
 * replace the program's files while this runs.
 */
export async function serveStdio(server: Server): Promise<void> {
  const limits = { maxBufferSize: LONGEST_MESSAGE_BYTES };
  await server.connect(new StdioServerTransport(process.stdin, process.stdout, limits));
  // A broken input is an ended one.
  await finished(process.stdin, { writable: false }).catch(() => undefined);
}

function textResult(text: string): CallToolResult {
  return { content: [{ type: "text", text }] };
}
