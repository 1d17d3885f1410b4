import { type CallToolResult, CallToolResultSchema } from "@modelcontextprotocol/sdk/types.js";
import { isObject } from "../common/json.js";
import { anObject } from "../server/store/cloud/answer-shapes.js";
import { askCloud } from "../server/store/cloud/ask-cloud.js";
import { isRefusal } from "../server/store/cloud/cloud-error.js";
import { isInvalidTokenRefusal } from "../server/store/cloud/token-outcome.js";
import type { CloudAccess } from "../server/store/context.js";

const PROTOCOL = "2026-07-28";

interface CloudTool {
  /** Relative to the team cloud's address. */
  path: string;
  /** What the service is called in messages to the agent, such as "scope service". */
  service: string;
  name: string;
  args: Record<string, unknown>;
}

/** Forwards an agent's call to a tool server of the team cloud. If the token is renewed, `access` keeps the new one. */
export async function callCloudTool(access: CloudAccess, tool: CloudTool): Promise<CallToolResult> {
  const { path, service, name, args } = tool;
  const params = { name, arguments: args, _meta: { "io.modelcontextprotocol/protocolVersion": PROTOCOL } };
  const outOfReach = `The ${service} could not be reached; try again in a moment.`;
  const answer = await askCloud(access, path, anObject(), {
    method: "POST",
    json: { jsonrpc: "2.0", id: 1, method: "tools/call", params },
    headers: { "mcp-protocol-version": PROTOCOL, "mcp-method": "tools/call", "mcp-name": name },
  }).catch((error: unknown) => {
    if (isRefusal(error) && isInvalidTokenRefusal(error.status, error.body)) {
      throw new Error(
        `Invalid API token: the ${service} refused the brain token. Sign in to Quellan again to get a working credential.`,
      );
    }
    // A refusal can contain the tool's answer, because tool servers may return their errors with any status.
    if (isRefusal(error) && isObject(error.body)) return error.body;
    throw new Error(outOfReach);
  });
  const result = CallToolResultSchema.safeParse(answer.result);
  if (result.success) return result.data;
  if (isObject(answer.error)) {
    throw new Error(`The ${service} answered with an error: ${answer.error.message}`);
  }
  throw new Error(outOfReach);
}
