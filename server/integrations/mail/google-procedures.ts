import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { wait } from "../../lib/wait.js";
import { getGmailProfile } from "../gmail/gmail-messages.js";
import { isGoogleOAuthConfigured } from "./google-client.js";
import {
  deleteCredentials,
  type GoogleCredentials,
  hasDriveScope,
  noteOnCredentials,
  readCredentials,
} from "./google-credentials.js";
import { postToGoogle } from "./google-oauth.js";
import { startGoogleAuth } from "./google-sign-in.js";

export interface GoogleStatus {
  connected: boolean;
  /** Whether Google no longer accepts the sign-in. */
  needsReauth: boolean;
  email: string | null;
  /** Whether a Google OAuth client is set. */
  configured: boolean;
  hasDrive: boolean;
}

const PROFILE_PATIENCE_MS = 3_000;
const REVOCATION_LIMIT_MS = 5_000;

/** The request for the account's address. It is sent once per sign-in. */
let lookup: { refreshToken: string; done: Promise<void> } | null = null;

export async function googleStatus(patienceMs = PROFILE_PATIENCE_MS): Promise<GoogleStatus> {
  let credentials = await readCredentials();
  if (credentials && !credentials.email && isGoogleOAuthConfigured()) {
    // Wait only briefly for the account's address, because Google may take a minute, and the page shows nothing until
    // then.
    await Promise.race([lookUpAddress(credentials), wait(patienceMs, { unref: true })]);
    credentials = await readCredentials();
  }
  return {
    connected: credentials !== null && !credentials.invalid,
    needsReauth: credentials?.invalid === true,
    email: credentials?.email ?? null,
    configured: isGoogleOAuthConfigured(),
    hasDrive: credentials !== null && hasDriveScope(credentials),
  };
}

function lookUpAddress({ refreshToken }: GoogleCredentials): Promise<void> {
  if (lookup?.refreshToken !== refreshToken) {
    const done = getGmailProfile()
      .then(({ emailAddress }) => noteOnCredentials(refreshToken, { email: emailAddress }))
      .catch(() => undefined);
    lookup = { refreshToken, done };
  }
  return lookup.done;
}

export function connectUrl({ port }: { port: number }): { url: string } {
  if (!port) {
    throw new RpcError(
      "INTERNAL_SERVER_ERROR",
      "The server port is unknown, so the OAuth redirect URI cannot be built.",
    );
  }
  try {
    return { url: startGoogleAuth(port).url };
  } catch (error) {
    throw new RpcError("PRECONDITION_FAILED", errorMessage(error));
  }
}

/**
 * Deletes the account on this machine, then asks Google to revoke its token. It doesn't matter if Google refuses or
 * doesn't answer.
 */
export async function disconnect(): Promise<{ ok: true }> {
  const credentials = await readCredentials();
  if (!credentials) return { ok: true };
  await deleteCredentials();
  lookup = null;
  const signal = AbortSignal.timeout(REVOCATION_LIMIT_MS);
  await postToGoogle("/revoke", { token: credentials.refreshToken }, { signal }).catch(() => undefined);
  return { ok: true };
}
