import type { AppConfig } from "../../common/records/config.js";
import { getConfigPath } from "../store/paths.js";
import { keychainTokenStore } from "../store/tokens/keychain.js";
import {
  initMintedTokensForCommand,
  mintedTokensReadFailure,
  stripConfigTokens,
} from "../store/tokens/minted-tokens.js";
import { prepareRuntime } from "./runtime.js";

/**
 * What comes before a command, and before the desktop's window. Gives the configuration, without tokens. `report` gets
 * what the user should know.
 */
export async function prepareProgram(
  commandPath: string,
  report: (line: string) => void,
): Promise<AppConfig> {
  const config = await prepareRuntime();
  try {
    await initMintedTokensForCommand(commandPath, {
      items: keychainTokenStore(),
      configPath: getConfigPath(),
      log: report,
    });
  } catch (error) {
    // A locked keychain costs the cloud features, not the command.
    report(mintedTokensReadFailure(error));
  }
  stripConfigTokens(config);
  return config;
}
