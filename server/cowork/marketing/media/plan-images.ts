import type { CoworkerItem } from "../../../../common/records/cowork.js";
import type { CoworkContext } from "../../context.js";
import { requireReadyPlan } from "../plan-item.js";

export async function generatePlanImages(
  ctx: CoworkContext,
  { itemId }: { itemId: string },
): Promise<Readonly<CoworkerItem>> {
  return requireReadyPlan(ctx, itemId);
}
