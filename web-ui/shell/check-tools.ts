import { longCall, server } from "../kit/rpc.js";
import { pageCache } from "./page-cache.js";

/**
 * Call this after a change of settings that may fix a missing tool, because the server only checks the tools when it
 * starts.
 */
export async function checkToolsAgain(): Promise<void> {
  // Ignore a failure, because the changed setting is saved all the same.
  await server.dependencies.recheck.mutate(undefined, longCall).catch(() => {});
  await pageCache.dependencies.status.invalidate();
}
