import { isObject, type JsonObject, ownEntries } from "../../common/json.js";
import { mergeEdits } from "../lib/edits/merge-edits.js";
import { RpcError } from "../lib/rpc-error.js";
import { assertSetting } from "./assert-setting.js";
import { readConfigForUpdate, updateConfig } from "./config.js";
import { keepOthersChanges } from "./keep-others-changes.js";
import { HIDDEN_SECRET, restoreSecrets } from "./tokens/hidden-secrets.js";
import { mintedTokensReady, setMintedToken } from "./tokens/minted-tokens.js";

const KEYCHAIN_READ_ERROR =
  "Plenara couldn't read its saved credentials from the macOS Keychain. Unlock the Keychain and restart the app.";

/**
 * Stores one top-level setting and returns it as the live configuration should hold it. Undefined removes the setting.
 * Hidden secrets in the value keep their stored value, and a team-cloud token goes to the token store.
 *
 * `known` is the section as the sender was shown it; fields that others have changed in the file since then stay.
 * `began` is what a form started with. If it is given and others have changed the same field as the user, this throws.
 */
export async function writeConfigKey(
  key: string,
  value: unknown,
  known?: unknown,
  began?: unknown,
): Promise<unknown> {
  if (key === "cloudflareApiToken") {
    throw new RpcError("BAD_REQUEST", "cloudflareApiToken is retired: designs publish through the brain.");
  }
  // Refuse names that every object has. Reading such a setting would return something that was never stored, and
  // assigning to "__proto__" stores nothing.
  if (key in Object.prototype) throw new RpcError("BAD_REQUEST", `"${key}" can't be the name of a setting.`);
  if (value !== undefined) assertSetting(key, value);
  if (key === "cloud" && isObject(value)) return writeCloudSection(value, known);
  const config = await updateConfig(async (current) => {
    const restored = restoreSecrets({ [key]: value }, current);
    if (!isObject(restored) || !Object.hasOwn(restored, key)) delete current[key];
    else if (began === undefined) current[key] = merged(restored[key], known, current[key]);
    else current[key] = (await mergeEdits({ [key]: current[key] }, restored, { [key]: began }))[key];
  });
  return config[key];
}

function merged(value: unknown, known: unknown, stored: unknown): unknown {
  return known === undefined ? value : keepOthersChanges(value, known, stored);
}

/** What the machine got when it joined the team cloud. Forms that change the section don't know these fields. */
const KEPT_CLOUD_FIELDS = ["machineId", "deviceId", "isPlatform"];

async function writeCloudSection({ apiToken, ...section }: JsonObject, known: unknown): Promise<unknown> {
  if (typeof apiToken === "string" && apiToken !== HIDDEN_SECRET) {
    if (!mintedTokensReady()) throw new RpcError("PRECONDITION_FAILED", KEYCHAIN_READ_ERROR);
    // Throw if the file can't be read, before the token is changed.
    await readConfigForUpdate();
    await setMintedToken("brain", apiToken.trim());
  }
  const config = await updateConfig((current) => {
    const before = Object.fromEntries(ownEntries(current.cloud));
    const next = new Map(ownEntries(merged(restoreSecrets(section, before), known, before)));
    // Keep the token, too. A machine without a keychain stores it in this section.
    for (const field of [...KEPT_CLOUD_FIELDS, "apiToken"]) {
      if (!next.has(field) && before[field] !== undefined) next.set(field, before[field]);
    }
    Object.assign(current, { cloud: Object.fromEntries(next) });
  });
  return Object.fromEntries(ownEntries(config.cloud).filter(([field]) => field !== "apiToken"));
}
