import type { AppConfig } from "../../common/records/config.js";

/** The command line's answer when it is called without a command. */
export async function startServerCommand(_config: AppConfig, _options: { open: boolean }): Promise<void> {
  throw new Error("This build of plenara has no server yet.");
}
