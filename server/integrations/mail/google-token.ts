import type { GoogleOptions } from "../../agents/google-services.js";
import { GoogleAuthError } from "./google-auth-error.js";
import { googleOAuthClient } from "./google-client.js";
import { noteOnCredentials, readCredentials } from "./google-credentials.js";
import { postToGoogle, refusalOf } from "./google-oauth.js";

interface AccessToken {
  token: string;
  expiresAtMs: number;
  refreshToken: string;
}

/** A token that expires within this time isn't used any more, because it could expire on its way to Google. */
const SPARE_MS = 60_000;
const DEFAULT_LIFE_S = 3_600;

let cached: AccessToken | null = null;
let renewing: { refreshToken: string; result: Promise<AccessToken> } | null = null;

/** Returns an access token for Gmail and Drive. Calls during a renewal all get the same new token. */
export async function getGmailAccessToken(options: Pick<GoogleOptions, "fetch"> = {}): Promise<string> {
  const credentials = await readCredentials();
  if (!credentials) {
    cached = null;
    throw new GoogleAuthError("not-connected", "Gmail is not connected.");
  }
  const { refreshToken, invalid = false } = credentials;
  if (cached?.refreshToken === refreshToken && cached.expiresAtMs - Date.now() > SPARE_MS)
    return cached.token;
  if (renewing?.refreshToken !== refreshToken) {
    const result = renew(refreshToken, invalid, options).finally(() => {
      if (renewing?.result === result) renewing = null;
    });
    renewing = { refreshToken, result };
  }
  return (await renewing.result).token;
}

/** Forgets a token that Google refused before it expired. The next call gets a new one. */
export function dropAccessToken(token: string): void {
  if (cached?.token === token) cached = null;
}

async function renew(
  refreshToken: string,
  wasInvalid: boolean,
  options: Pick<GoogleOptions, "fetch">,
): Promise<AccessToken> {
  try {
    cached = await refreshAccessToken(refreshToken, options);
    if (wasInvalid) await noteOnCredentials(refreshToken, { invalid: false });
    return cached;
  } catch (error) {
    cached = null;
    if (error instanceof GoogleAuthError && error.code === "reauth-required") {
      await noteOnCredentials(refreshToken, { invalid: true });
    }
    throw error;
  }
}

async function refreshAccessToken(
  refreshToken: string,
  options: Pick<GoogleOptions, "fetch">,
): Promise<AccessToken> {
  const { id, secret } = googleOAuthClient();
  const fields = {
    refresh_token: refreshToken,
    client_id: id,
    client_secret: secret,
    grant_type: "refresh_token",
  };
  const { status, answer } = await postToGoogle("/token", fields, options);
  if (status !== 200 || typeof answer.access_token !== "string") {
    const isFinal = FINAL_REFUSALS.includes(answer.error);
    throw new GoogleAuthError(isFinal ? "reauth-required" : "transient", refusalOf(answer));
  }
  return { token: answer.access_token, expiresAtMs: Date.now() + lifeOf(answer) * 1_000, refreshToken };
}

/**
 * Google's errors for a refresh token that will never work again. "unauthorized_client" means that the token was issued
 * to another client than the one set now.
 */
const FINAL_REFUSALS: readonly unknown[] = ["invalid_grant", "unauthorized_client"];

function lifeOf({ expires_in: lifeS }: Record<string, unknown>): number {
  return typeof lifeS === "number" ? lifeS : DEFAULT_LIFE_S;
}
