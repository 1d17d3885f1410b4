import type { AppConfig } from "../../common/records/config.js";
import { loadConfig } from "../store/config.js";
import { tightenDataDir } from "../store/json-file.js";

/** What every process does once before it works on the data directory. Gives the configuration as stored. */
export async function prepareRuntime(): Promise<AppConfig> {
  // Set when an agent started us. Agents that we start would report to that one.
  delete process.env.CLAUDE_CODE_MESSAGING_SOCKET;
  delete process.env.CLAUDE_CODE_MESSAGING_TOKEN;
  await tightenDataDir();
  return loadConfig();
}
