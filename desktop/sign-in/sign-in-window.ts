/*
 * Shows the sign-in window and runs the sign-in that its page asks for. The page calls
 * `signInOnce` over the bridge, which shares one attempt between clicks. `signIn` then gets a
 * session and stores it, and `startOver` replaces the window with the started application. A
 * failed attempt leaves the window open for another try.
 */
import { assertCanKeepSession, saveSession } from "../../server/cloud/identity/session-file.js";
import { runSignIn } from "../../server/cloud/identity/sign-in.js";
import { errorMessage } from "../../server/lib/log.js";
import type { QuellanSettings } from "../../server/store/cloud/quellan-settings.js";
import { getDataDir } from "../../server/store/paths.js";
import { desktopSecretBox } from "../../server/store/tokens/secret-box.js";
import { showFatal } from "../fatal.js";
import { desktopLog } from "../log.js";
import { dataUrl } from "../platform/own-page.js";
import { quit } from "../quit.js";
import type { Shell } from "../shell.js";
import { noteWindowSeen } from "../update/note-window-seen.js";
import { openInBrowser } from "./open-url.js";
import { signInPageHtml, signupUrl } from "./sign-in-page.js";

type SignInAnswer = { ok: true } | { ok: false; error: string };

const SIZE = { width: 560, height: 560 };

/** Shows the sign-in window. After the user has signed in, it closes and the application starts over. */
export async function openSignInWindow(
  shell: Shell,
  settings: QuellanSettings,
  start: () => Promise<void>,
): Promise<void> {
  // The current attempt, or null if a click may start a new one. It stays set after a success, so
  // that a late click gets the same answer and doesn't sign in twice.
  let underWay: Promise<SignInAnswer> | null = null;
  /** The address that the browser was sent to. */
  let address: string | null = null;

  /**
   * Starts a sign-in. If one is already running, opens its page in the browser again, because a user who clicks twice
   * has lost it. Both clicks get the same answer.
   */
  function signInOnce(): Promise<SignInAnswer> {
    // An address from a failed attempt is of no use to the next one. While a running attempt has
    // no address yet, another click just waits for the answer.
    if (!underWay) address = null;
    else if (address) {
      openInBrowser(address).catch((error: unknown) => {
        desktopLog(`quellan: the browser did not open again: ${errorMessage(error)}`);
      });
    }
    // The address is stored before the browser opens, so a second click can try it again even if
    // the first opening fails.
    const open = (url: string) => {
      address = url;
      return openInBrowser(url);
    };
    underWay ??= signIn(settings, open).then(
      (answer) => {
        // `window` is assigned further down, which works because the page can't call this before
        // the window exists. The restart isn't awaited, so the answer doesn't wait for it.
        if (answer.ok) void startOver(shell, () => window.close({ isUnasked: true }), start);
        else underWay = null;
        return answer;
      },
      (error: unknown) => {
        desktopLog(`quellan: the sign-in failed: ${errorMessage(error)}`);
        underWay = null;
        // Rethrown so that the page's call rejects and the page shows its general error text.
        throw error;
      },
    );
    return underWay;
  }

  const window = await shell.platform.openWindow({
    ...SIZE,
    bridge: {
      name: "quellan",
      calls: { signIn: signInOnce, openSignup: () => openInBrowser(signupUrl(settings.baseUrl)) },
    },
  });
  await window.load(dataUrl(signInPageHtml(settings.baseUrl)));
  noteWindowSeen(shell, window);
}

async function signIn(
  settings: QuellanSettings,
  open: (url: string) => Promise<void>,
): Promise<SignInAnswer> {
  const box = desktopSecretBox();
  try {
    // Checked before the browser opens, so that the user doesn't complete a sign-in whose session
    // can't be kept.
    await assertCanKeepSession(box);
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
  const signedIn = await runSignIn(settings, open, desktopLog);
  if (!signedIn.ok) return signedIn;
  try {
    await saveSession(getDataDir(), box, signedIn.session);
    return { ok: true };
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}

async function startOver(
  shell: Shell,
  closeWindow: () => Promise<unknown>,
  start: () => Promise<void>,
): Promise<void> {
  // Set before the window closes, because closing the last window would otherwise quit the
  // application.
  shell.isRestarting = true;
  try {
    await closeWindow();
    await start();
  } catch (error) {
    desktopLog(`quellan: startup failed after sign-in: ${errorMessage(error)}`);
    await showFatal(shell, error);
  } finally {
    shell.isRestarting = false;
    // Quits if neither `start` nor the error message has left a window, since the application
    // would otherwise run on unseen.
    if (!shell.platform.hasWindows()) await quit(shell);
  }
}
