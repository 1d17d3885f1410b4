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
 * Prepares the program before a command runs or the desktop's window opens. Returns the configuration without tokens.
 * Calls `report` with what the user should know.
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
    // Continue, because a locked keychain only disables the cloud features.
    report(mintedTokensReadFailure(error));
  }
  stripConfigTokens(config);
  return config;
}
