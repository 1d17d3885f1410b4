import { stat } from "node:fs/promises";
import type { Blueprint } from "../../common/records/blueprint.js";
import { RpcError } from "../lib/rpc-error.js";
import type { StoreContext } from "../store/context.js";
import type { BlueprintStore } from "./store/blueprint-store.js";

export interface LabContext extends StoreContext {
  getBlueprintStore(): Promise<BlueprintStore>;
}

/** Does something with a blueprint that exists. What the store refuses is told in its own words. */
export async function withBlueprint<T>(
  ctx: LabContext,
  { blueprintId }: { blueprintId: string },
  task: (store: BlueprintStore, blueprint: Blueprint) => Promise<T>,
): Promise<T> {
  const store = await ctx.getBlueprintStore();
  const blueprint = await store.get(blueprintId);
  if (!blueprint) throw new RpcError("NOT_FOUND", "Blueprint not found");
  return asRequestError(() => task(store, blueprint));
}

export async function assertFolder(path: string): Promise<void> {
  const stats = await stat(path).catch(() => null);
  if (!stats?.isDirectory()) throw new RpcError("BAD_REQUEST", "Directory does not exist");
}

export async function asRequestError<T>(task: () => Promise<T>): Promise<T> {
  try {
    return await task();
  } catch (error) {
    if (error instanceof RpcError) throw error;
    const sentence = error instanceof Error ? error.message : "";
    throw new RpcError("BAD_REQUEST", sentence || "Blueprint operation failed");
  }
}
