import { isObject } from "../../../common/json.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import type { QuellanSession } from "./session-file.js";

export type SignInResult = { ok: true; session: QuellanSession } | { ok: false; error: string };

/** How long we wait for an answer from the identity service. */
export const QUELLAN_LIMIT_MS = 15_000;

interface Exchange {
  baseUrl: string;
  clientId: string;
  redirectUri: string;
  code: string;
  verifier: string;
}

export async function exchangeAuthorizationCode(exchange: Exchange): Promise<SignInResult> {
  const body = new URLSearchParams({
    grant_type: "authorization_code",
    code: exchange.code,
    code_verifier: exchange.verifier,
    client_id: exchange.clientId,
    redirect_uri: exchange.redirectUri,
  });
  let response: Response;
  try {
    response = await fetch(`${withoutTrailingSlashes(exchange.baseUrl)}/oauth/token`, {
      method: "POST",
      headers: { "content-type": "application/x-www-form-urlencoded", accept: "application/json" },
      body: body.toString(),
      signal: AbortSignal.timeout(QUELLAN_LIMIT_MS),
    });
  } catch {
    return { ok: false, error: "Could not reach Quellan to finish signing in." };
  }
  try {
    return parseTokenResponse(await response.json(), new Date());
  } catch {
    return { ok: false, error: "Quellan's sign-in response could not be read." };
  }
}

export function parseTokenResponse(json: unknown, now: Date): SignInResult {
  if (!isObject(json))
    return { ok: false, error: "Quellan returned something that was not a token response." };
  const { access_token: accessToken, refresh_token: refreshToken, expires_in: seconds } = json;
  const error = filled(json.error);
  if (error) return { ok: false, error: filled(json.error_description) ?? error };
  const token = filled(accessToken);
  if (!token) return { ok: false, error: "Quellan's response carried no access token." };
  const hasEnd = typeof seconds === "number" && Number.isFinite(seconds);
  return {
    ok: true,
    session: {
      accessToken: token,
      ...(typeof refreshToken === "string" && { refreshToken }),
      ...(hasEnd && { expiresAt: new Date(now.getTime() + seconds * 1000).toISOString() }),
    },
  };
}

function filled(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}
