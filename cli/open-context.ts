import type { ServerContext } from "../server/api/context.js";
import { createServerContext } from "../server/boot/create-server-context.js";
import { loadConfig } from "../server/store/config.js";

/** Opens the same stores and locks as the server, so that a command can run at the same time. */
export async function openContext(): Promise<ServerContext> {
  return createServerContext(await loadConfig());
}
