import { RpcError } from "../lib/rpc-error.js";
import { readConfigForUpdate, updateConfig } from "./config.js";
import { mintedTokensReady, setMintedToken } from "./tokens/minted-tokens.js";

export const KEYCHAIN_READ_ERROR =
  "Plenara couldn't read its saved credentials from the macOS Keychain. Unlock the Keychain and restart the app.";

/**
 * Stores one top-level setting and gives it as the live configuration should hold it; undefined removes it. A
 * team-cloud token within goes to the token store.
 */
export async function writeConfigKey(key: string, value: unknown): Promise<unknown> {
  if (key === "cloudflareApiToken") {
    throw new RpcError("BAD_REQUEST", "cloudflareApiToken is retired: designs publish through the brain.");
  }
  if (key === "cloud" && isObject(value)) return writeCloudSection(key, value);
  await updateConfig((config) => {
    if (value === undefined) delete config[key];
    else config[key] = value;
  });
  return value;
}

async function writeCloudSection(
  key: string,
  { apiToken, ...section }: Record<string, unknown>,
): Promise<unknown> {
  if (typeof apiToken === "string") {
    if (!mintedTokensReady()) throw new RpcError("PRECONDITION_FAILED", KEYCHAIN_READ_ERROR);
    // An unreadable file stops everything before the token changes.
    await readConfigForUpdate();
    await setMintedToken("brain", apiToken.trim());
  }
  await updateConfig((config) => {
    // On a machine without a keychain the token lives in this section.
    const stored = config.cloud?.apiToken;
    config[key] = stored ? { ...section, apiToken: stored } : section;
  });
  return section;
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
