import { type CallToolResult, CallToolResultSchema } from "@modelcontextprotocol/sdk/types.js";
import { isObject } from "../common/json.js";
import { withSilenceLimit, withTokenRefresh } from "../server/store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../server/store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../server/store/context.js";
import { bearer } from "../server/store/tokens/bearer.js";

const PROTOCOL = "2026-07-28";
const REFUSED_TOKEN = -32001;

interface CloudTool {
  /** Below the team cloud's address. */
  path: string;
  /** As its agent is told: "scope service". */
  service: string;
  name: string;
  args: Record<string, unknown>;
}

/** Passes an agent's call on to a tool server of the team cloud. A renewed token stays in `access`. */
export async function callCloudTool(access: CloudAccess, tool: CloudTool): Promise<CallToolResult> {
  const { path, service, name, args } = tool;
  const url = `${withoutTrailingSlashes(access.workersUrl)}${path}`;
  const params = { name, arguments: args, _meta: { "io.modelcontextprotocol/protocolVersion": PROTOCOL } };
  const body = JSON.stringify({ jsonrpc: "2.0", id: 1, method: "tools/call", params });
  const send = (token: string) =>
    withSilenceLimit((signal) =>
      fetch(url, {
        method: "POST",
        headers: {
          authorization: bearer(token),
          "content-type": "application/json",
          "mcp-protocol-version": PROTOCOL,
          "mcp-method": "tools/call",
          "mcp-name": name,
        },
        body,
        signal,
      }),
    );
  const outOfReach = `The ${service} could not be reached; try again in a moment.`;
  let status: number;
  let answer: unknown;
  try {
    const response = await withTokenRefresh(access, send, isRefusal);
    status = response.status;
    answer = await response.json();
  } catch {
    throw new Error(outOfReach);
  }
  if (isRefusal(status, answer)) {
    throw new Error(
      `Invalid API token: the ${service} refused the brain token. Sign in to Quellan again to get a working credential.`,
    );
  }
  if (!isObject(answer)) throw new Error(outOfReach);
  const result = CallToolResultSchema.safeParse(answer.result);
  if (result.success) return result.data;
  if (isObject(answer.error)) {
    throw new Error(`The ${service} answered with an error: ${answer.error.message}`);
  }
  throw new Error(outOfReach);
}

function isRefusal(status: number, body: unknown): boolean {
  return status === 401 && isObject(body) && isObject(body.error) && body.error.code === REFUSED_TOKEN;
}
