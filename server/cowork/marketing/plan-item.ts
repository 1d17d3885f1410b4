import { hasPlan } from "../../../common/cowork/plans/read-plan.js";
import { isObject, type JsonObject } from "../../../common/json.js";
import type { CoworkerItem } from "../../../common/records/cowork.js";
import type { CoworkItem } from "../../../common/records/cowork-items.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CoworkContext } from "../context.js";

type Context = Pick<CoworkContext, "getCoworkerStore">;

/** An item that has brought something, which is given as it is stored. */
export interface PlanItem extends Readonly<CoworkerItem> {
  output: JsonObject;
}

/** A marketing plan in any state, or a proposal without one. */
export async function requirePlanItem(ctx: Context, itemId: string): Promise<Readonly<CoworkItem>> {
  const item = await (await ctx.getCoworkerStore()).get(itemId);
  if (item?.type !== "marketing-plan") throw new RpcError("BAD_REQUEST", "Not a marketing plan.");
  return item;
}

const NOT_READY = "No ready marketing plan for that item.";

/** What can be shown to a client: a plan, or a proposal that has been polished. One that went out can go out again. */
export async function requireReadyItem(ctx: Context, itemId: string): Promise<PlanItem> {
  const item = await (await ctx.getCoworkerStore()).get(itemId);
  const isReady = item?.status === "ready" || item?.status === "exported";
  if (item?.type !== "marketing-plan" || !isReady || !isObject(item.output)) {
    throw new RpcError("BAD_REQUEST", NOT_READY);
  }
  return { ...item, output: item.output };
}

/** What a deck can be made of. */
export async function requireReadyPlan(ctx: Context, itemId: string): Promise<PlanItem> {
  const item = await requireReadyItem(ctx, itemId);
  if (!hasPlan(item.output)) throw new RpcError("BAD_REQUEST", NOT_READY);
  return item;
}

/**
 * Lays new values over what an item has brought, as it stands at that moment: several may write at once. `undefined`
 * removes a value.
 */
export async function extendOutput(ctx: Context, itemId: string, change: OutputChange): Promise<PlanItem> {
  const item = await (await ctx.getCoworkerStore()).update(itemId, (stored) => ({
    output: extended(stored.output, change),
  }));
  return { ...item, output: outputOf(item) };
}

export type OutputChange = JsonObject | ((output: JsonObject) => JsonObject);

/** The same within a change of the whole item. */
export function extended(output: unknown, change: OutputChange): JsonObject {
  const stored = isObject(output) ? output : {};
  return { ...stored, ...(typeof change === "function" ? change(stored) : change) };
}

export function outputOf({ output }: Pick<CoworkerItem, "output">): JsonObject {
  return isObject(output) ? output : {};
}
