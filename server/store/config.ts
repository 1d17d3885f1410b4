import type { AppConfig } from "../../common/records/config.js";
import { defaultConfig } from "../../common/records/default-config.js";
import { readStateFile, UNCHANGED, updateJsonFile } from "./json-file.js";
import { getConfigPath } from "./paths.js";

/** Returns the stored configuration. If there is none yet, writes the defaults. */
export async function loadConfig(): Promise<AppConfig> {
  const path = getConfigPath();
  const stored = await readStateFile<AppConfig>(path);
  if (stored.value) return stored.value;
  // Only write the defaults if the file is still missing, because another process may have created it in the meantime.
  const state = await updateJsonFile<AppConfig>(path, (current) => (current ? UNCHANGED : defaultConfig()));
  return state.value ?? defaultConfig();
}

/** Like `loadConfig`, but if there is no configuration yet, returns the defaults without writing them. */
export async function readConfigForUpdate(): Promise<AppConfig> {
  return (await readStateFile<AppConfig>(getConfigPath())).value ?? defaultConfig();
}

/**
 * Changes the stored configuration. `change` gets a copy of its own and may run again, so ask the keychain or the
 * network before calling this.
 */
export async function updateConfig(change: (config: AppConfig) => void | Promise<void>): Promise<AppConfig> {
  const state = await updateJsonFile<AppConfig>(getConfigPath(), async (current) => {
    const next = current ?? defaultConfig();
    await change(next);
    return next;
  });
  return state.value ?? defaultConfig();
}
