import { loadConfig } from "../../server/store/config.js";
import { holdsSecret, withoutSecrets } from "../../server/store/tokens/secret-keys.js";
import { fail, print } from "../output.js";

export async function configure(action: string, key?: string, value?: string): Promise<void> {
  if (action === "get") return showSettings(key);
  if (action !== "set") return fail(`Unknown action: ${action}. Use "get" or "set".`);
  if (!key || value === undefined) return fail("Usage: plenara config set <key> <value>");
  return changeSetting(key, value);
}

async function showSettings(key?: string): Promise<void> {
  const config = await loadConfig();
  if (key === undefined) return print(asJson(withoutSecrets(config)));
  const entry = Object.entries(config).find(([name]) => name === key);
  ...
}
