import type { AppConfig } from "../../common/records/config.js";
import { refreshClaimedCredentials } from "../../server/cloud/identity/claim-at-start.js";
import { claimDeviceCredentials } from "../../server/cloud/identity/claim-credentials.js";
import {
  registerOrganizationSwitcher,
  sessionSwitcher,
} from "../../server/cloud/identity/organization-switcher.js";
import { loadSession, type QuellanSession } from "../../server/cloud/identity/session-file.js";
import { errorMessage } from "../../server/lib/log.js";
import {
  isConfigured,
  type QuellanSettings,
  resolveQuellanSettings,
} from "../../server/store/cloud/quellan-settings.js";
import { watchWorkspaceClaim } from "../../server/store/cloud/workspace-claim.js";
import { getDataDir } from "../../server/store/paths.js";
import { desktopSecretBox } from "../../server/store/tokens/secret-box.js";
import { desktopLog } from "../log.js";
import type { Shell } from "../shell.js";
import { openSignInWindow } from "./sign-in-window.js";

/**
 * Returns true if the start can continue. Otherwise opens the sign-in window, which calls `start` once the user has
 * signed in.
 */
export async function runSignInStep(
  shell: Shell,
  config: AppConfig,
  start: () => Promise<void>,
): Promise<boolean> {
  const settings = resolveQuellanSettings(config);
  if (!isConfigured(settings)) {
    desktopLog("quellan: no client id configured; gate inactive");
    return true;
  }
  // Create a new secret box each time. A secret box keeps its key, and the secret store may have a new key after the
  // next sign-in.
  const load = () => loadSession(getDataDir(), desktopSecretBox());
  const session = await load();
  if (!session) {
    desktopLog("quellan: not signed in; the start waits for a sign-in");
    await openSignInWindow(shell, settings, start);
    return false;
  }
  registerOrganizationSwitcher(sessionSwitcher(settings, load, config));
  shell.claiming = claimMissing(settings, config, session, load);
  return true;
}

/** Claims missing credentials in the background, because the board can be shown without them. */
async function claimMissing(
  settings: QuellanSettings,
  config: AppConfig,
  { accessToken }: QuellanSession,
  load: () => Promise<QuellanSession | null>,
): Promise<void> {
  try {
    const claim = (token: string) =>
      claimDeviceCredentials(settings, token, desktopLog, { onlyMissing: true });
    const reload = () => refreshClaimedCredentials(config);
    const state = await claim(accessToken);
    watchWorkspaceClaim(state, { loadSession: load, claim, reload, log: desktopLog });
    await reload();
  } catch (error) {
    desktopLog(`quellan: could not reload the claimed credentials: ${errorMessage(error)}`);
  }
}
