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
  const isShown = Object.hasOwn(config, key) && !holdsSecret(key, null);
  print(isShown ? asJson(withoutSecrets(config[key])) : `Unknown key: ${key}`);
}

async function changeSetting(key: string, text: string): Promise<void> {
  const { writeConfigKey } = await import("../../server/store/write-config-key.js");
  const stored = await writeConfigKey(key, parseSetting(text));
  const isPrivate = key === "cloud" || holdsSecret(key, stored);
  print(isPrivate ? `Set ${key}` : `Set ${key} = ${JSON.stringify(stored)}`);
}

/** What is no JSON is meant as plain text: `config set theme dark`. */
function parseSetting(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

function asJson(value: unknown): string {
  return JSON.stringify(value, null, 2);
}
