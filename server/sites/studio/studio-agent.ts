import { z } from "zod";
import { RpcError } from "../../lib/rpc-error.js";
import { anObject } from "../../store/cloud/answer-shapes.js";
import { askCloud, CLOUD_LONG_LIMIT_MS } from "../../store/cloud/ask-cloud.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import type { StoreContext } from "../../store/context.js";

const MAX_PICTURE_BYTES = 5 * 1024 * 1024;
const MAX_HISTORY = 12;
const MAX_TOKENS = 16_000;

/** A request that the studio's editor sends to the AI agent in the team cloud. */
export const agentRequestSchema = z.object({
  kind: z.enum(["effect", "section", "enhance"]),
  prompt: z.object({ system: z.string().optional(), user: z.string().min(1) }),
  /** Encoded as Base64. */
  image: z.string().min(1).optional(),
  history: z
    .array(z.object({ instruction: z.string(), reply: z.string() }))
    .max(MAX_HISTORY)
    .optional(),
  maxTokens: z.number().int().min(1).max(MAX_TOKENS).optional(),
});

export interface AgentReply {
  text?: string;
  model?: string;
  usage?: unknown;
  cost?: unknown;
}

export async function askStudioAgent(
  ctx: Pick<StoreContext, "getCloudConfig">,
  request: z.infer<typeof agentRequestSchema>,
): Promise<AgentReply> {
  if (request.image && (request.image.length * 3) / 4 > MAX_PICTURE_BYTES) {
    throw new RpcError("BAD_REQUEST", "the picture is over 5 MB");
  }
  const cloud = requireCloud(ctx);
  try {
    // Wait long, because a long text takes minutes and has to be paid for even if nobody waits for it.
    const more = { method: "POST", json: request, silenceMs: CLOUD_LONG_LIMIT_MS };
    return await askCloud(cloud, "/api/ai/agent", anObject<AgentReply>(), more);
  } catch (error) {
    if (error instanceof RpcError && error.message.includes("no AI key")) {
      throw new RpcError("PRECONDITION_FAILED", error.message);
    }
    throw error;
  }
}
