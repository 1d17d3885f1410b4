import { getConfigPath } from "../paths.js";
import type { SecretItems } from "./keychain.js";
import { initMintedTokens } from "./minted-tokens.js";

const noKeychain: SecretItems = {
  available: () => false,
  read: async () => null,
  write: async () => undefined,
  remove: async () => undefined,
};

/** Loads the tokens as on a machine without a keychain, where they are in the configuration. */
export function readTokensOfConfig(): Promise<void> {
  return initMintedTokens({ items: noKeychain, configPath: getConfigPath(), log: () => undefined });
}

/** A keychain that holds its items in a map. */
export function keychainIn(secrets: Map<string, string>): SecretItems {
  return {
    available: () => true,
    read: async (name) => secrets.get(name) ?? null,
    write: async (name, value) => void secrets.set(name, value),
    remove: async (name) => void secrets.delete(name),
  };
}
