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
 * What every process does once before it works on the data directory. Gives the configuration as stored. Agents wait
 * for this in their hooks: it looks at a few files, and loads more only where there is something to bring up to date.
 */
export async function prepareRuntime(): Promise<AppConfig> {
  // Set when an agent started us. Agents that we start would report to that one.
  delete process.env.CLAUDE_CODE_MESSAGING_SOCKET;
  delete process.env.CLAUDE_CODE_MESSAGING_TOKEN;
  // Else a program of the folder that we work in, such as a `git.exe`, would run in the place of the real one.
  if (process.platform === "win32") process.env.NoDefaultCurrentDirectoryInExePath = "1";
  // What is found in the folders of the user's tools, this process and its agents can start.
  process.env.PATH = augmentPath(process.env.PATH ?? "");
  const hasOwnPlace = process.env.PLENARA_DATA_DIR || process.env.ORVELLO_DATA_DIR;
  if (!hasOwnPlace) await migrateDataDir(join(homedir(), ".orvello"), join(homedir(), ".plenara"));
  await tightenDataDir();
  await moveDesignsToBlueprints(join(getDataDir(), "designs"), getBlueprintsDir());
  await migrateVidedeData(getDataDir());
  await pinPagesProject();
  await pinDnaRepo();
  return loadConfig();
}
