import type { CloudTokenView } from "../../../../common/cloud-token.js";
import type { AppConfig } from "../../../../common/records/config.js";
import { resetChromeDevtoolsMcp } from "../../../agents/agent/browser-reset.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { isConfigured, resolveQuellanSettings } from "../../../store/cloud/quellan-settings.js";
import { isTokenRejected, tokenFingerprint } from "../../../store/cloud/token-outcome.js";
import { claimRefusal } from "../../../store/cloud/workspace-claim.js";
import { hideSecretsIn } from "../../../store/tokens/hidden-secrets.js";
import {
  getBrainToken,
  mintedTokenPresence,
  mintedTokensReady,
  stripConfigTokens,
} from "../../../store/tokens/minted-tokens.js";
import { writeConfigKey } from "../../../store/write-config-key.js";
import type { ServerContext } from "../../context.js";
import { configChanged } from "./config-changed.js";
import { openLinkCommand, startLinkProgram } from "./open-link.js";

/** The configuration as the page gets it: without the system's tokens, and with the user's keys hidden. */
export type ConfigView = AppConfig & {
  /** Which tokens this machine has. */
  mintedTokens: { brain: boolean };
  tokenStore: "ready" | "unreadable";
  cloudToken: CloudTokenView;
};

export function getConfig({ config }: Pick<ServerContext, "config">): ConfigView {
  const shown = structuredClone(config);
  stripConfigTokens(shown);
  delete shown.marrowbyApiToken;
  hideSecretsIn(shown);
  return {
    ...shown,
    mintedTokens: { brain: mintedTokenPresence().brain },
    tokenStore: mintedTokensReady() ? "ready" : "unreadable",
    cloudToken: cloudTokenOf(config),
  };
}

function cloudTokenOf(config: AppConfig): CloudTokenView {
  const token = getBrainToken();
  const state = !token ? "missing" : isTokenRejected(tokenFingerprint(token)) ? "refused" : "held";
  return { state, refusal: claimRefusal(), canSignIn: isConfigured(resolveQuellanSettings(config)) };
}

/** Changes one setting. Without a value, removes it. */
export async function setConfig(
  ctx: ServerContext,
  { key, value, began }: { key: string; value?: unknown; began?: unknown },
): Promise<ConfigView> {
  // Pass the values that the page was shown. If the file was changed since, by hand or by a command, those changes are
  // then kept.
  const known = Object.hasOwn(ctx.config, key) ? ctx.config[key] : {};
  const stored = await writeConfigKey(key, value, known, began);
  const before = ctx.config[key];
  if (stored === undefined) delete ctx.config[key];
  else ctx.config[key] = stored;
  await configChanged(ctx, key, before);
  return getConfig(ctx);
}

/**
 * How long to wait for a failure. A program that finds no browser fails within about 25 ms, and the user doesn't notice
 * this wait.
 */
const FAILS_WITHIN_MS = 500;

export async function openLink({ config }: Pick<ServerContext, "config">, { url }: { url: string }) {
  const browser: string = config.linkBrowser ?? "system";
  const { platform } = process;
  const command = openLinkCommand(url, browser, platform) ?? openLinkCommand(url, "system", platform);
  if (!command) throw new RpcError("BAD_REQUEST", "Only http and https links can be opened.");
  // Throw, because the page then tries to open the link itself.
  if (!(await startLinkProgram(command, FAILS_WITHIN_MS)))
    throw new RpcError("INTERNAL_SERVER_ERROR", "No browser could be opened.");
  return { ok: true, opened: browser };
}

export function resetBrowserDevtools(input: { dryRun?: boolean } = {}) {
  return resetChromeDevtoolsMcp({ dryRun: input.dryRun });
}
