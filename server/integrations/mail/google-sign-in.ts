/*
 * Connects a Google account with the OAuth authorization code flow and PKCE. Starting a sign-in
 * stores a random verifier under a random state and puts only the verifier's hash in the address.
 * The callback takes that entry out, trades the code and verifier for a refresh token, and saves
 * it as the connected account. Pending sign-ins are held in memory, so they don't survive a
 * restart of the server.
 */
import { createHash, randomBytes, randomUUID } from "node:crypto";
import { ENDPOINTS } from "../../lib/endpoints.js";
import { errorMessage } from "../../lib/log.js";
import { GoogleAuthError } from "./google-auth-error.js";
import { googleOAuthClient } from "./google-client.js";
import { GOOGLE_SCOPES, type GoogleCredentials, writeCredentials } from "./google-credentials.js";
import { postToGoogle, refusalOf } from "./google-oauth.js";

const PENDING_LIMIT_MS = 10 * 60_000;

interface PendingSignIn {
  verifier: string;
  startedAtMs: number;
}

/**
 * Sign-ins that the user hasn't completed yet, by the `state` that Google sends back with the browser. Each works once.
 */
const pending = new Map<string, PendingSignIn>();

/** Returns the address at which the user signs in. */
export function startGoogleAuth(port: number, now = Date.now()): { url: string; state: string } {
  const { id } = googleOAuthClient();
  // Sign-ins that were abandoned get no callback, so they are cleared here. Otherwise the map
  // would keep them.
  for (const [state, { startedAtMs }] of pending) {
    if (now - startedAtMs > PENDING_LIMIT_MS) pending.delete(state);
  }
  // 32 bytes become 43 characters in base64url, the shortest verifier that PKCE allows.
  const verifier = randomBytes(32).toString("base64url");
  const state = randomUUID();
  pending.set(state, { verifier, startedAtMs: now });
  const query = new URLSearchParams({
    client_id: id,
    redirect_uri: redirectUri(port),
    response_type: "code",
    scope: GOOGLE_SCOPES.join(" "),
    // Google needs both, otherwise it only issues a refresh token at the account's very first sign-in.
    access_type: "offline",
    prompt: "consent",
    code_challenge: createHash("sha256").update(verifier).digest("base64url"),
    code_challenge_method: "S256",
    state,
  });
  const host = process.env.PLENARA_GOOGLE_ACCOUNTS_URL || ENDPOINTS.googleAccounts;
  return { url: `${host}/o/oauth2/v2/auth?${query}`, state };
}

/** Completes a sign-in with the parameters that the browser brings back from Google. */
export async function handleGoogleOAuthCallback(
  params: URLSearchParams,
  port: number,
  now = Date.now(),
): Promise<{ ok: true } | { ok: false; error: string }> {
  const state = params.get("state") ?? "";
  const signIn = pending.get(state);
  // Removed before any check, so the state is used up even if Google refused or the exchange fails
  // later. The user then has to start again.
  pending.delete(state);
  if (!signIn || now - signIn.startedAtMs > PENDING_LIMIT_MS) {
    return { ok: false, error: "Unknown or expired state. Click Connect Gmail again." };
  }
  const refusal = params.get("error");
  if (refusal) return { ok: false, error: `Google returned: ${refusal}` };
  const code = params.get("code");
  if (!code) return { ok: false, error: "Google returned no authorization code." };
  try {
    await writeCredentials(await exchangeCode(code, signIn.verifier, port));
    return { ok: true };
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}

async function exchangeCode(code: string, verifier: string, port: number): Promise<GoogleCredentials> {
  const { id, secret } = googleOAuthClient();
  // Google compares the redirect URI with the one in the sign-in address, so both steps need the
  // same port.
  const { status, answer } = await postToGoogle("/token", {
    code,
    client_id: id,
    client_secret: secret,
    redirect_uri: redirectUri(port),
    grant_type: "authorization_code",
    code_verifier: verifier,
  });
  if (status !== 200) throw new GoogleAuthError("exchange-failed", refusalOf(answer));
  const { refresh_token: refreshToken, scope } = answer;
  if (typeof refreshToken !== "string" || !refreshToken) {
    throw new GoogleAuthError(
      "exchange-failed",
      "Google returned no refresh token. Remove Plenara from your Google account permissions and connect again.",
    );
  }
  // Google separates scopes with spaces. Without a scope field the list is empty: the account
  // still counts as connected, but hasDriveScope returns false.
  const scopes = typeof scope === "string" ? scope.split(/\s+/).filter(Boolean) : [];
  return { refreshToken, scopes };
}

function redirectUri(port: number): string {
  return `http://localhost:${port}/oauth/google/callback`;
}
