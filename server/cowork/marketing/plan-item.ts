import { hasPlan } from "../../../common/cowork/plans/read-plan.js";
import { isObject, type JsonObject } from "../../../common/json.js";
import type { CoworkerItem } from "../../../common/records/cowork.js";
import type { CoworkItem } from "../../../common/records/cowork-items.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CoworkContext } from "../context.js";

type Context = Pick<CoworkContext, "getCoworkerStore">;

/** An item that has a result. The result is as stored, so it can have any shape. */
export interface PlanItem extends Readonly<CoworkerItem> {
  output: JsonObject;
}

/** Returns a marketing plan in any state, or a proposal without a plan. Throws for all other items. */
export async function requirePlanItem(ctx: Context, itemId: string): Promise<Readonly<CoworkItem>> {
  const item = await (await ctx.getCoworkerStore()).get(itemId);
  if (item?.type !== "marketing-plan") throw new RpcError("BAD_REQUEST", "Not a marketing plan.");
  return item;
}

const NOT_READY = "No ready marketing plan for that item.";

/**
 * Returns an item that can be shown to its client: a finished plan, or a polished proposal. It may already have been
 * published. Throws for all other items.
 */
export async function requireReadyItem(ctx: Context, itemId: string): Promise<PlanItem> {
  const item = await (await ctx.getCoworkerStore()).get(itemId);
  const isReady = item?.status === "ready" || item?.status === "exported";
  if (item?.type !== "marketing-plan" || !isReady || !isObject(item.output)) {
    throw new RpcError("BAD_REQUEST", NOT_READY);
  }
  return { ...item, output: item.output };
}

/** Returns an item with a plan, which a presentation needs. Throws if there is none. */
export async function requireReadyPlan(ctx: Context, itemId: string): Promise<PlanItem> {
  const item = await requireReadyItem(ctx, itemId);
  if (!hasPlan(item.output)) throw new RpcError("BAD_REQUEST", NOT_READY);
  return item;
}

/**
 * Adds new values to an item's result, and keeps what other runs have stored there in the meantime. `undefined` removes
 * a value.
 */
export async function extendOutput(ctx: Context, itemId: string, change: OutputChange): Promise<PlanItem> {
  const item = await (await ctx.getCoworkerStore()).update(itemId, (stored) => ({
    output: mergeOutput(stored.output, change),
  }));
  return { ...item, output: outputOf(item) };
}

export type OutputChange = JsonObject | ((output: JsonObject) => JsonObject);

/** Adds new values to a result, like `extendOutput`, but for callers that also change other fields of the item. */
export function mergeOutput(output: unknown, change: OutputChange): JsonObject {
  const stored = isObject(output) ? output : {};
  return { ...stored, ...(typeof change === "function" ? change(stored) : change) };
}

export function outputOf({ output }: Pick<CoworkerItem, "output">): JsonObject {
  return isObject(output) ? output : {};
}
