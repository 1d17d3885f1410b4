import { type ProgramOptions, type ProgramResult, type RunningProgram, startProgram } from "./program.js";
import type { Sandbox } from "./sandbox.js";

interface Message {
  jsonrpc?: unknown;
  id?: unknown;
  result?: unknown;
  error?: { message?: string };
}

export interface ToolAnswer {
  text: string;
  isError: boolean;
}

/**
 * Acts like an agent that uses an MCP server of this program. It writes the protocol itself, because a library could
 * hide mistakes.
 */
export interface McpClient {
  program: RunningProgram;
  /** Returns the result. Throws if the server reports an error. */
  request(method: string, params?: object): Promise<unknown>;
  callTool(name: string, args?: object): Promise<ToolAnswer>;
  /**
   * Closes the input and waits until the program ends. Throws if its standard output had anything other than protocol
   * messages.
   */
  end(): Promise<ProgramResult>;
}

/** The first messages of every client, one per line. */
export const GREETING = [
  {
    jsonrpc: "2.0",
    id: 0,
    method: "initialize",
    params: { protocolVersion: "2025-06-18", capabilities: {}, clientInfo: { name: "bench", version: "1" } },
  },
  { jsonrpc: "2.0", method: "notifications/initialized" },
]
  .map((message) => `${JSON.stringify(message)}\n`)
  .join("");

/** Returns the messages in a server's standard output. Throws if a line isn't one. */
export function readMessages(stdout: string): Message[] {
  return stdout
    .split("\n")
    .slice(0, -1)
    .map((line) => {
      const message = parse(line);
      if (message?.jsonrpc !== "2.0") throw new Error(`No protocol on standard output: ${line}`);
      return message;
    });
}

function parse(line: string): Message | undefined {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}

/** Starts a command that serves MCP, and sends it the first messages. */
export async function openMcpClient(
  sandbox: Sandbox,
  args: readonly string[],
  options: ProgramOptions = {},
): Promise<McpClient> {
  const program = startProgram(sandbox, args, { ...options, input: GREETING });
  let lastId = 0;

  async function answerTo(id: number): Promise<unknown> {
    await program.waitForOutput(new RegExp(`"id":${id}\\b.*\\n`), options.timeoutMs);
    const answer = readMessages(program.stdout()).find((message) => message.id === id);
    if (answer?.error) throw new Error(answer.error.message);
    return answer?.result;
  }

  await answerTo(0);
  const client: McpClient = {
    program,
    request(method, params = {}) {
      const id = ++lastId;
      program.write(`${JSON.stringify({ jsonrpc: "2.0", id, method, params })}\n`);
      return answerTo(id);
    },
    async callTool(name, args) {
      const { content, isError, ...more } = Object(
        await client.request("tools/call", { name, arguments: args }),
      );
      const isSound = content?.length === 1 && content[0].type === "text" && Object.keys(more).length === 0;
      if (!isSound) throw new Error(`Not one text: ${JSON.stringify(content)}`);
      return { text: content[0].text, isError: isError === true };
    },
    async end() {
      program.child.stdin?.end();
      const result = await program.ended;
      readMessages(result.stdout);
      return result;
    },
  };
  return client;
}
