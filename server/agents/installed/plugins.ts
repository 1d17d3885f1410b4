import { join } from "node:path";
import { isObject, ownEntries } from "../../../common/json.js";
import { claudeConfigDir } from "../../lib/claude-config-dir.js";
import { readJsonFile } from "../../store/json-file.js";

export interface InstalledPlugin {
  name: string;
  folder: string;
}

/** Returns the agent's installed plugins, in the order of its registry. */
export async function installedPlugins(): Promise<InstalledPlugin[]> {
  const registry = await readJsonFile<unknown>(join(claudeConfigDir(), "plugins", "installed_plugins.json"));
  return ownEntries(isObject(registry) ? registry.plugins : null).flatMap(([key, installs]) => {
    const install: unknown = Array.isArray(installs) ? installs[0] : null;
    const folder = isObject(install) ? install.installPath : null;
    return typeof folder === "string" && folder ? [{ name: key.split("@")[0] || key, folder }] : [];
  });
}
