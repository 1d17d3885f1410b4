import { RpcError } from "../../lib/rpc-error.js";
import { cloudConfigOf, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess, StoreContext } from "../../store/context.js";
import { mintedTokensReady } from "../../store/tokens/minted-tokens.js";

/**
 * Returns the team cloud through which everything is published. Throws if this machine isn't connected to one, or can't
 * read its saved credentials.
 */
export function requirePublishBrain({ config }: Pick<StoreContext, "config">): { brain: CloudAccess } {
  if (!mintedTokensReady())
    throw new RpcError(
      "PRECONDITION_FAILED",
      "Plenara couldn't read its saved credentials from the macOS Keychain. Unlock the Keychain and restart the app.",
    );
  const cloud = usableCloud(cloudConfigOf(config));
  if (!cloud)
    throw new RpcError(
      "PRECONDITION_FAILED",
      "This machine has no connection to your organization's brain, so there is nowhere to publish. Run `plenara quellan login`, then restart Plenara.",
    );
  return { brain: cloud };
}
