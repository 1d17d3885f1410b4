import type { AppConfig } from "../../../common/records/config.js";
import type { MemorySyncState } from "../../../common/records/memory.js";
import { RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";
import { isRefusal } from "../../store/cloud/cloud-error.js";
import { cloudConfigOf, platformCloudConfig, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import type { StoreContext } from "../../store/context.js";
import { MemoryCloudClient } from "./memory-cloud-client.js";

/** Null if no team cloud is set up. */
export function memoryClientOf(config: AppConfig): MemoryCloudClient | null {
  const cloud = usableCloud(cloudConfigOf(config));
  return cloud && new MemoryCloudClient(cloud);
}

/**
 * Returns the client for requests that only the team platform supports. Null if this machine's cloud is another one,
 * which supports fewer requests, or if there is none.
 */
export function platformMemoryClient({ config }: Pick<StoreContext, "config">): MemoryCloudClient | null {
  const cloud = usableCloud(platformCloudConfig(config));
  return cloud && new MemoryCloudClient(cloud);
}

export type ProjectMemory =
  | { syncState: "ok"; client: MemoryCloudClient; slug: string }
  | { syncState: Exclude<MemorySyncState, "ok"> };

export async function projectMemoryClient(
  ctx: Pick<StoreContext, "config" | "registry">,
  slug: string,
): Promise<ProjectMemory> {
  const client = platformMemoryClient(ctx);
  if (!client) return { syncState: "cloud-disabled" };
  const project = await ctx.registry.get(slug);
  return project?.cloudSynced === true
    ? { syncState: "ok", client, slug }
    : { syncState: "project-not-synced" };
}

const CODES: Record<number, RpcErrorCode> = {
  400: "BAD_REQUEST",
  403: "FORBIDDEN",
  404: "NOT_FOUND",
  409: "CONFLICT",
};

/**
 * Turns a refusal by the cloud into an error for the page, usually with the cloud's own words. Returns other errors
 * unchanged.
 */
export function brainRefusalToRpcError(error: unknown): unknown {
  if (!isRefusal(error)) return error;
  // Don't show the cloud's message, because it is about its database.
  if (error.mayHaveHappened) return new RpcError("BAD_GATEWAY", "Voxbury could not store this. Try again.");
  const code = CODES[error.status];
  if (!code) return error;
  return new RpcError(code, error.message || "The brain refused the change.");
}
