import { longCall, server } from "../kit/rpc.js";
import { pageCache } from "./page-cache.js";

/** For a setting that ends what the notice of missing tools tells: what is missing is looked up once, at the start. */
export async function checkToolsAgain(): Promise<void> {
  // The setting is saved all the same.
  await server.dependencies.recheck.mutate(undefined, longCall).catch(() => {});
  await pageCache.dependencies.status.invalidate();
}
