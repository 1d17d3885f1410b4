/*
 * Runs the browser sign-in from start to finish: it starts a loopback server, opens the
 * authorization page, waits for the code, exchanges it for a session and claims this machine's
 * credentials. The session is returned, not saved, so storing it is up to the caller.
 */
import { mayCarryToken } from "../../../common/token-address.js";
import { isConfigured, type QuellanSettings } from "../../store/cloud/quellan-settings.js";
import type { ClaimState } from "../../store/cloud/workspace-claim.js";
import { claimDeviceCredentials } from "./claim-credentials.js";
import { createPkce, createState, startLoopbackServer } from "./loopback-server.js";
import type { QuellanSession } from "./session-file.js";
import { exchangeAuthorizationCode } from "./token-exchange.js";

const SCOPE = "openid profile email credentials marrowby";
const NO_CLIENT =
  "Plenara has no Quellan client id configured, so it cannot sign in. Set quellanClientId in config.json or QUELLAN_CLIENT_ID in the environment.";

export type SignedIn =
  { ok: true; session: QuellanSession; claim: ClaimState } | { ok: false; error: string };

/**
 * Signs the user in through their browser, and gets the credentials for this machine. `openUrl` must open the browser.
 * `log` receives the results of the claims.
 */
export async function runSignIn(
  settings: QuellanSettings,
  openUrl: (url: string) => Promise<unknown> | unknown,
  log: (line: string) => void = () => undefined,
): Promise<SignedIn> {
  if (!isConfigured(settings)) return { ok: false, error: NO_CLIENT };
  const { baseUrl, clientId } = settings;
  // Checked before the browser opens, because the code and the tokens would travel to this
  // address.
  if (!mayCarryToken(baseUrl))
    return { ok: false, error: `${baseUrl} is not an https address, so Plenara does not sign in there.` };
  // Only the challenge goes into the browser's URL. The verifier stays in this process until the
  // exchange.
  const { verifier, challenge } = createPkce();
  const state = createState();
  // Must be listening before the URL is built, because the system picks the port and the redirect
  // address contains it.
  const server = await startLoopbackServer({ state });
  try {
    const { redirectUri } = server;
    await openUrl(buildAuthorizeUrl({ baseUrl, clientId, redirectUri, challenge, state, scope: SCOPE }));
    // Also settles without a callback, since the server gives up after its default limit of
    // 300,000 ms, which is five minutes.
    const { code, error } = await server.result;
    if (!code) return { ok: false, error: error || "Sign-in did not complete." };
    // Sends the same redirect address as the authorization request, as OAuth requires, together
    // with the verifier behind the challenge.
    const exchanged = await exchangeAuthorizationCode({ baseUrl, clientId, redirectUri, code, verifier });
    if (!exchanged.ok) return exchanged;
    const { session } = exchanged;
    const claim = await claimDeviceCredentials(settings, session.accessToken, log);
    return { ok: true, session, claim };
  } finally {
    // Also runs if `openUrl` or the exchange throws, so the port and the timer are released. After
    // a settled result, the cancellation that this reports has no effect.
    server.close();
  }
}

interface AuthorizeRequest {
  baseUrl: string;
  clientId: string;
  redirectUri: string;
  challenge: string;
  state: string;
  scope?: string;
}

export function buildAuthorizeUrl(request: AuthorizeRequest): string {
  const url = new URL("/oauth/authorize", request.baseUrl);
  // `URLSearchParams` encodes the values, including the redirect address and the spaces in the
  // scope. An empty scope is left out.
  url.search = new URLSearchParams({
    response_type: "code",
    client_id: request.clientId,
    redirect_uri: request.redirectUri,
    code_challenge: request.challenge,
    code_challenge_method: "S256",
    state: request.state,
    ...(request.scope && { scope: request.scope }),
  }).toString();
  return url.href;
}
