import type { AppConfig } from "../../common/records/config.js";
import { defaultConfig } from "../../common/records/default-config.js";
import { readStateFile, UNCHANGED, updateJsonFile } from "./json-file.js";
import { getConfigPath } from "./paths.js";

/** The configuration as stored; the defaults are written when there is none yet. */
export async function loadConfig(): Promise<AppConfig> {
  const path = getConfigPath();
  const stored = await readStateFile<AppConfig>(path);
  if (stored.value) return stored.value;
  // Another first start may have written it meanwhile.
  const state = await updateJsonFile<AppConfig>(path, (current) => (current ? UNCHANGED : defaultConfig()));
  return state.value ?? defaultConfig();
}

/** The stored configuration before a change; the defaults, not written, when there is none yet. */
export async function readConfigForUpdate(): Promise<AppConfig> {
  return (await readStateFile<AppConfig>(getConfigPath())).value ?? defaultConfig();
}

/**
 * Changes the stored configuration. `change` gets a copy of its own and may run again, so whatever asks the
 * keychain or the network has to come before.
 */
export async function updateConfig(change: (config: AppConfig) => void | Promise<void>): Promise<AppConfig> {
  const state = await updateJsonFile<AppConfig>(getConfigPath(), async (current) => {
    const next = current ?? defaultConfig();
    await change(next);
    return next;
  });
  return state.value ?? defaultConfig();
}
