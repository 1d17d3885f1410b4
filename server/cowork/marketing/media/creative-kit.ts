import type { CreativeAsset } from "../../../../common/cowork/plans/marketing-plan.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { CoworkContext } from "../../context.js";
import { requireReadyItem } from "../plan-item.js";

export interface KitRequest {
  itemId: string;
  brief: string;
  /** Keys of formats; all of them when it is empty. */
  formats?: string[];
}

export async function generateCreativeKit(
  ctx: CoworkContext,
  { itemId }: KitRequest,
): Promise<{ assets: CreativeAsset[]; html: string | null }> {
  await requireReadyItem(ctx, itemId);
  throw new RpcError("PRECONDITION_FAILED", "Your organization hasn't set this up yet.");
}
