import { isObject, parseJson } from "../../../common/json.js";
import type { GoogleOptions } from "../../agents/google-services.js";
import { ENDPOINTS } from "../../lib/endpoints.js";
import { fetchOutside } from "../../lib/outside-fetch.js";
import { GoogleAuthError } from "./google-auth-error.js";
import { markCredentials, readCredentials } from "./google-credentials.js";
import { googleOAuthClient } from "./google-sign-in.js";

interface AccessToken {
  token: string;
  expiresAtMs: number;
  refreshToken: string;
}

/** A token that ends sooner might do so on its way to Google. */
const SPARE_MS = 60_000;
const DEFAULT_LIFE_S = 3_600;

let cached: AccessToken | null = null;
let renewing: { refreshToken: string; result: Promise<AccessToken> } | null = null;

/** An access token for Gmail and Drive. Whoever asks while it is renewed gets the same new one. */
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

/** Google refused a token before its time: the next call gets a new one. */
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
    if (wasInvalid) await markCredentials(refreshToken, false);
    return cached;
  } catch (error) {
    cached = null;
    if (error instanceof GoogleAuthError && error.code === "reauth-required") {
      await markCredentials(refreshToken, true);
    }
    throw error;
  }
}

async function refreshAccessToken(
  refreshToken: string,
  options: Pick<GoogleOptions, "fetch">,
): Promise<AccessToken> {
  const { id, secret } = googleOAuthClient();
  const base = process.env.PLENARA_GOOGLE_OAUTH_URL || ENDPOINTS.googleOAuth;
  const form = new URLSearchParams({
    refresh_token: refreshToken,
    client_id: id,
    client_secret: secret,
    grant_type: "refresh_token",
  });
  const { status, body } = await fetchOutside(
    `${base}/token`,
    {
      method: "POST",
      headers: { "content-type": "application/x-www-form-urlencoded" },
      body: form.toString(),
    },
    { service: "Google", fetch: options.fetch },
  );
  const json = parseJson(body.toString());
  const answer = isObject(json) ? json : {};
  if (status !== 200 || typeof answer.access_token !== "string") {
    const isFinal = status === 400 && answer.error === "invalid_grant";
    throw new GoogleAuthError(isFinal ? "reauth-required" : "transient", refusalOf(answer));
  }
  const lifeS = typeof answer.expires_in === "number" ? answer.expires_in : DEFAULT_LIFE_S;
  return { token: answer.access_token, expiresAtMs: Date.now() + lifeS * 1_000, refreshToken };
}

function refusalOf({ error_description: description, error }: Record<string, unknown>): string {
  if (typeof description === "string" && description) return description;
  return typeof error === "string" && error ? error : "Google rejected the request";
}
