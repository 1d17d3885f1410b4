/*
 * Shows or changes settings without printing secrets. Reading takes the settings from the store.
 * Writing goes through the running server if there is one, and otherwise straight to the config
 * file.
 */
import { appConfigSchema } from "../../common/records/config.js";
import { findLiveOwner } from "../../server/boot/ownership.js";
import { loadConfig } from "../../server/store/config.js";
import { holdsSecret, withoutSecrets } from "../../server/store/tokens/secret-keys.js";
import { fail, print, printError } from "../output.js";
import { serverRpcClient } from "../server-client.js";

export async function configure(action: string, key?: string, value?: string): Promise<void> {
  if (action === "get") return showSettings(key);
  if (action !== "set") return fail(`Unknown action: ${action}. Use "get" or "set".`);
  // Only a missing value is refused. An empty text is a value and can be set.
  if (!key || value === undefined) return fail("Usage: plenara config set <key> <value>");
  return changeSetting(key, value);
}

async function showSettings(key?: string): Promise<void> {
  const config = await loadConfig();
  if (key === undefined) return print(asJson(withoutSecrets(config)));
  // Tells a known setting that has no value from a name that doesn't exist.
  if (!Object.hasOwn(config, key)) {
    return print(Object.hasOwn(appConfigSchema.shape, key) ? `${key} is not set.` : `Unknown key: ${key}`);
  }
  // With null as the value, the key alone decides here. Secrets deeper inside a setting are left
  // out by withoutSecrets.
  print(holdsSecret(key, null) ? `${key} is set, and is not shown.` : asJson(withoutSecrets(config[key])));
}

async function changeSetting(key: string, text: string): Promise<void> {
  // Save an unknown setting anyway, because another version may know it.
  if (!Object.hasOwn(appConfigSchema.shape, key)) printError("Plenara has no setting with that name.");
  const value = parseSetting(text);
  const stored = await storeSetting(key, value);
  // Both the typed and the stored value are checked, because they can differ. The whole "cloud"
  // setting is kept from the output whatever it holds.
  const isPrivate = key === "cloud" || holdsSecret(key, value) || holdsSecret(key, stored);
  print(isPrivate ? `Set ${key}` : `Set ${key} = ${JSON.stringify(stored)}`);
}

/** A running server has the settings in memory, so it must change them itself. */
async function storeSetting(key: string, value: unknown): Promise<unknown> {
  const owner = await findLiveOwner();
  // The server answers with the settings, from which the stored value of this key is taken.
  if (owner) return (await serverRpcClient(owner.port).mutate("config.set", { key, value }))[key];
  const { writeConfigKey } = await import("../../server/store/write-config-key.js");
  return writeConfigKey(key, value);
}

/** A value that isn't JSON is plain text, as in `config set theme dark`. */
function parseSetting(text: string): unknown {
  try {
    // So 4000 becomes a number and true a boolean, while dark fails to parse and stays text. To
    // store the text 4000, pass it with JSON quotes.
    return JSON.parse(text);
  } catch {
    return text;
  }
}

function asJson(value: unknown): string {
  return JSON.stringify(value, null, 2);
}
