import type { AppConfig } from "../../common/records/config.js";
import { clearSession } from "../../server/cloud/identity/session-file.js";
import { clearStoredApiToken } from "../../server/cloud/identity/sign-out.js";
import { errorMessage } from "../../server/lib/log.js";
import { wait } from "../../server/lib/wait.js";
import { getDataDir } from "../../server/store/paths.js";
import { showFatal } from "../fatal.js";
import { desktopLog } from "../log.js";
import { installAppMenu } from "../menu.js";
import type { DesktopWindow, MessageBox } from "../platform/types.js";
import { quit, shutdownEmbeddedServer } from "../quit.js";
import type { Shell } from "../shell.js";
import { EMBEDDED_SHUTDOWN_CAP_MS } from "../start/choose-server-mode.js";
import { runSignInStep } from "./sign-in-step.js";

const SIGN_OUT = 0;
const CLAIM_LIMIT_MS = 10_000;

const DETAIL =
  "You will need to sign in again to use Plenara. The Quellan session and the cloud credential stored on this machine are removed. Connected mail and time accounts, drafts and chats stay, and agents at work may go on.";
const JOINED = "The Plenara in your terminal stays signed in until you end it.";

/**
 * Returns the question before a sign-out. It says what stays on the machine, because a user who gives the machine away
 * has to know. This data isn't deleted, because most users soon sign in again.
 */
export function confirmSignOutDialog(serverMode: Shell["serverMode"]): MessageBox {
  return {
    kind: "question",
    title: "Sign out of Quellan",
    message: "Sign out of Quellan on this machine?",
    detail: serverMode === "join" ? `${DETAIL} ${JOINED}` : DETAIL,
    buttons: ["Sign out", "Cancel"],
    defaultButton: 1,
    dismissed: 1,
  };
}

/** Asks the user, then signs them out on this machine and shows the sign-in window again. */
export async function signOutFlow(
  shell: Shell,
  config: AppConfig,
  window: DesktopWindow,
  start: () => Promise<void>,
): Promise<void> {
  const { platform } = shell;
  if ((await platform.showBox(confirmSignOutDialog(shell.serverMode), window)) !== SIGN_OUT) return;
  if (shell.isQuitting || shell.isRestarting) return;
  // Close the window first. It may ask about unsaved text, and a user who then stays isn't signed out.
  shell.isRestarting = true;
  try {
    const { forgetUser } = await import("../../server/boot/forget-user.js");
    if (!(await window.close())) return;
    desktopLog("quellan: signing out");
    // Otherwise a credential that is just being claimed would be stored after the others were deleted.
    await Promise.race([shell.claiming, wait(CLAIM_LIMIT_MS, { unref: true })]);
    await forgetUser();
    await clearSession(getDataDir());
    await clearStoredApiToken().catch((error: unknown) => {
      desktopLog(`quellan: could not clear the stored cloud token: ${errorMessage(error)}`);
    });
    installAppMenu(platform, null);
    if (shell.serverMode === "boot") {
      await shutdownEmbeddedServer(shell, EMBEDDED_SHUTDOWN_CAP_MS);
      shell.embeddedServer = null;
    }
    shell.serverMode = null;
    // Forget what the server has learned about the user while it was ending.
    await forgetUser();
    if (await runSignInStep(shell, config, start)) await start();
  } catch (error) {
    // The board is gone, so without this message the user would believe that they are signed out.
    desktopLog(`quellan: sign-out failed: ${errorMessage(error)}`);
    await showFatal(shell, error);
  } finally {
    shell.isRestarting = false;
    if (!platform.hasWindows()) await quit(shell);
  }
}
