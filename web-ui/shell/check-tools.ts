import { longCall, server } from "../kit/rpc.js";
import { pageCache } from "./page-cache.js";

/**
 * Call this after a change of settings that may fix a missing tool, because the server only checks the tools when it
 * starts.
 */
export async function checkToolsAgain(): Promise<void> {
  // The setting is saved even if this fails.
  await server.dependencies.recheck.mutate(undefined, longCall).catch(() => {});
  await pageCache.dependencies.status.invalidate();
}
