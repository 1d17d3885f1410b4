/*
 * Signs the command line in to Quellan, shows the state of that sign-in and ends it. The three
 * commands share one session file in the data directory, which signing in writes, showing reads
 * and signing out clears. Signing in first makes sure that a session can be kept, then runs the
 * browser flow, and saves only after that has succeeded.
 */
import type { AppConfig } from "../../common/records/config.js";
import { openLinkCommand, startLinkProgram } from "../../server/api/machine/config/open-link.js";
import {
  assertCanKeepSession,
  CLI_SESSION_FILE,
  clearSession,
  loadSession,
  saveSession,
} from "../../server/cloud/identity/session-file.js";
import { runSignIn } from "../../server/cloud/identity/sign-in.js";
import { resolveQuellanSettings } from "../../server/store/cloud/quellan-settings.js";
import { getDataDir } from "../../server/store/paths.js";
import { keychainSecretBox } from "../../server/store/tokens/secret-box.js";
import { fail, print } from "../output.js";

const NO_BOX =
  "Keeping a Quellan session needs the macOS Keychain or, on Linux, the Secret Service, and this process has neither.";

export async function signIn(config: AppConfig): Promise<void> {
  // Both checks come before the browser opens, so that nobody completes a sign-in whose session
  // can't be stored.
  const box = keychainSecretBox();
  if (!box.available()) return fail(NO_BOX);
  try {
    await assertCanKeepSession(box);
  } catch (error) {
    return fail(error);
  }
  print("Opening Quellan in your browser…");
  const signedIn = await runSignIn(resolveQuellanSettings(config), openInBrowser, print);
  // An empty error message also gets the general text, which ?? would not do.
  if (!signedIn.ok) return fail(signedIn.error || "Sign-in did not complete.");
  await saveSession(getDataDir(), box, signedIn.session, CLI_SESSION_FILE);
  const claimed = "This machine's credentials were claimed into config.json; restart the server to use them.";
  // The restart is mentioned only if credentials were claimed, because a running server doesn't
  // use them until then.
  print(signedIn.claim === "claimed" ? `Signed in. ${claimed}` : "Signed in.");
}

async function openInBrowser(url: string): Promise<void> {
  const command = openLinkCommand(url, "system", process.platform);
  // If there is no command for this platform, nothing is started and no error is raised.
  if (command) await startLinkProgram(command);
}

export async function showSignIn(): Promise<void> {
  const session = await loadSession(getDataDir(), keychainSecretBox(), CLI_SESSION_FILE);
  if (!session) return print("Not signed in. Run `plenara quellan login`.");
  const { expiresAt, organizationUuid } = session;
  const organization = organizationUuid ? ` (organization ${organizationUuid})` : "";
  // A session without an expiry never counts as over. A date that can't be parsed gives NaN, which
  // makes the comparison false, so it is shown as "expires".
  const isOver = expiresAt !== undefined && Date.parse(expiresAt) <= Date.now();
  const expiry = expiresAt ? `${isOver ? "expired" : "expires"} ${expiresAt}.` : "no expiry recorded.";
  print(`Signed in${organization}; ${expiry}`);
}

export async function signOut(): Promise<void> {
  await clearSession(getDataDir(), CLI_SESSION_FILE);
  const rest = "The keys for the team cloud and Marrowby stay. Remove them in Settings → Connections.";
  print(`Signed out of Quellan on this machine. ${rest}`);
}
