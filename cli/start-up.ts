import type { AppConfig } from "../common/records/config.js";
import { prepareRuntime } from "../server/boot/runtime.js";
import { getConfigPath } from "../server/store/paths.js";
import { keychainTokenStore } from "../server/store/tokens/keychain.js";
import { initMintedTokensForCommand, mintedTokensReadFailure } from "../server/store/tokens/minted-tokens.js";
import { stripConfigTokens } from "../server/store/tokens/secret-keys.js";
import { printError } from "./output.js";

/** What stands between the command line and its command. Gives the configuration, without tokens. */
export async function startUp(commandPath: string): Promise<AppConfig> {
  const config = await prepareRuntime();
  try {
    await initMintedTokensForCommand(commandPath, {
      items: keychainTokenStore(),
      configPath: getConfigPath(),
      log: printError,
    });
  } catch (error) {
    // A locked keychain costs the cloud features, not the command.
    printError(mintedTokensReadFailure(error));
  }
  stripConfigTokens(config);
  return config;
}
