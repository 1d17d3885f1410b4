import { homedir } from "node:os";
import { join } from "node:path";
import type { AppConfig } from "../../common/records/config.js";
import { augmentPath } from "../lib/process/usual-folders.js";
import { loadConfig } from "../store/config.js";
import { tightenDataDir } from "../store/json-file.js";
import { getBlueprintsDir, getDataDir } from "../store/paths.js";
import { pinDnaRepo, pinPagesProject } from "./jobs/pins.js";
import { migrateDataDir } from "./migrations/migrate-data-dir.js";
import { migrateVidedeData } from "./migrations/migrate-videde.js";
import { moveDesignsToBlueprints } from "./migrations/move-designs.js";

/**
 * Prepares a process before it works on the data directory, and returns the stored configuration. Agents wait for this
 * in their hooks. So it only checks a few files, and loads more code only if something has to be migrated.
 */
export async function prepareRuntime(): Promise<AppConfig> {
  // These are set if an agent started us. With them, the agents that we start would report to that agent.
  delete process.env.CLAUDE_CODE_MESSAGING_SOCKET;
  delete process.env.CLAUDE_CODE_MESSAGING_TOKEN;
  // Otherwise Windows would run a program from the current folder, such as a `git.exe`, instead of the real one.
  if (process.platform === "win32") process.env.NoDefaultCurrentDirectoryInExePath = "1";
  // Adds the folders of the user's tools, so that this process and its agents can start them.
  process.env.PATH = augmentPath(process.env.PATH ?? "");
  const hasOwnDataDir = process.env.PLENARA_DATA_DIR || process.env.ORVELLO_DATA_DIR;
  if (!hasOwnDataDir) await migrateDataDir(join(homedir(), ".orvello"), join(homedir(), ".plenara"));
  await tightenDataDir();
  await moveDesignsToBlueprints(join(getDataDir(), "designs"), getBlueprintsDir());
  await migrateVidedeData(getDataDir());
  await pinPagesProject();
  await pinDnaRepo();
  return loadConfig();
}
