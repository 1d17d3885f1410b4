import { createServerContext } from "../server/boot/create-server-context.js";
import { loadConfig } from "../server/store/config.js";
import type { StoreContext } from "../server/store/context.js";

/** The same stores and locks as the server's, so a command may run beside it. */
export async function openContext(): Promise<StoreContext> {
  return createServerContext(await loadConfig());
}
