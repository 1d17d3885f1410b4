import { RpcError } from "../../../lib/rpc-error.js";
import type { CoworkContext } from "../../context.js";
import { requireReadyPlan } from "../plan-item.js";

export interface SceneRequest {
  itemId: string;
  slot: "hero" | "close";
  prompt: string;
  model?: string;
}

export async function generatePresentationAsset(
  ctx: CoworkContext,
  { itemId }: SceneRequest,
): Promise<{ videoUrl: string; posterUrl: string; html: string | null }> {
  await requireReadyPlan(ctx, itemId);
  throw new RpcError("PRECONDITION_FAILED", "Your organization hasn't set this up yet.");
}
