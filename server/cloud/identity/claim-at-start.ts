/*
 * Tries to get this machine's credentials when the server starts, using the session that a
 * command-line sign-in left on disk. One function wires the real session file, claim and reload
 * together, and another runs them in order with whatever functions it gets. The claim writes to
 * the stores, so a reload must follow to bring the result into the configuration object that the
 * server already holds.
 */
import type { AppConfig } from "../../../common/records/config.js";
import { errorMessage, log as logLine } from "../../lib/log.js";
import { isConfigured, resolveQuellanSettings } from "../../store/cloud/quellan-settings.js";
import { type ClaimState, watchWorkspaceClaim } from "../../store/cloud/workspace-claim.js";
import { loadConfig } from "../../store/config.js";
import { getDataDir } from "../../store/paths.js";
import { reloadMintedTokens, stripConfigTokens } from "../../store/tokens/minted-tokens.js";
import { keychainSecretBox } from "../../store/tokens/secret-box.js";
import { claimDeviceCredentials } from "./claim-credentials.js";
import { registerOrganizationSwitcher, sessionSwitcher } from "./organization-switcher.js";
import { CLI_SESSION_FILE, loadSession, type QuellanSession } from "./session-file.js";

interface StartClaim {
  loadSession(): Promise<QuellanSession | null>;
  claim(accessToken: string): Promise<ClaimState>;
  reload(): Promise<void>;
  log(line: string): void;
}

/** If the user has signed in from the command line, gets the credentials that this machine lacks. */
export async function claimCredentialsAtStart(config: AppConfig): Promise<void> {
  const settings = resolveQuellanSettings(config);
  if (!isConfigured(settings)) return;
  const box = keychainSecretBox();
  const load = () => loadSession(getDataDir(), box, CLI_SESSION_FILE);
  // The logger gets the name separately, so "quellan: claimed" is logged as "claimed" under
  // "quellan".
  const log = (line: string) => logLine("quellan", line.replace(/^quellan: /, ""));
  // Comes before the claim, so that the switcher is registered even if there is no session or the
  // claim fails.
  registerOrganizationSwitcher(sessionSwitcher(settings, load, config));
  await claimFromCliSession({
    loadSession: load,
    claim: (accessToken) => claimDeviceCredentials(settings, accessToken, log, { onlyMissing: true }),
    reload: () => refreshClaimedCredentials(config),
    log,
  });
}

export async function claimFromCliSession({ loadSession, claim, reload, log }: StartClaim): Promise<void> {
  try {
    const session = await loadSession();
    if (!session) return;
    // A session without an expiry date counts as valid. One that expires exactly now counts as
    // expired.
    if (session.expiresAt && Date.parse(session.expiresAt) <= Date.now()) {
      const way = "run `plenara quellan login` to claim credentials again";
      log(`quellan: the dev build's Quellan session has expired; ${way}`);
      return;
    }
    const state = await claim(session.accessToken);
    // Comes before the reload, so that a failing reload can't keep the claim from being watched.
    watchWorkspaceClaim(state, { loadSession, claim, reload, log });
    await reload();
  } catch (error) {
    log(`quellan: could not claim credentials at boot: ${errorMessage(error)}`);
  }
}

/** Copies the new credentials into the running server's configuration, so that no restart is needed. */
export async function refreshClaimedCredentials(config: AppConfig): Promise<void> {
  const stored = await loadConfig();
  await reloadMintedTokens();
  stripConfigTokens(stored);
  // Without a stored `cloud`, the running configuration keeps the one it has.
  if (stored.cloud) config.cloud = stored.cloud;
}
