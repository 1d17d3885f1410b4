import type { ServerContext } from "../server/api/context.js";
import { createServerContext } from "../server/boot/create-server-context.js";
import { loadConfig } from "../server/store/config.js";

/** The same stores and locks as the server's, so a command may run beside it. */
export async function openContext(): Promise<ServerContext> {
  return createServerContext(await loadConfig());
}
