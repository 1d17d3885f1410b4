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

/** True when the start may go on. Else the sign-in window has it, and calls `start` once somebody has signed in. */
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
  // A box keeps its key, and the one in the secret store may be new after the next sign-in.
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

/** In the background: the board can be there before the team is. */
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
