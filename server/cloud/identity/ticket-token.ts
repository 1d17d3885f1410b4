/*
 * Trades the Quellan sign-in for a Marrowby token and stores it for this device. One function
 * makes the request and returns an answer, and the other decides whether to ask at all, stores the
 * token and logs the outcome. A failure ends in a log line, so it doesn't stop the sign-in that it
 * is part of.
 */
import { isObject } from "../../../common/json.js";
import { mayCarryToken } from "../../../common/token-address.js";
import { errorMessage } from "../../lib/log.js";
import { loadConfig, updateConfig } from "../../store/config.js";
import { marrowbyBaseUrl } from "../../store/tokens/marrowby.js";
import { mintedTokenPresence, setMintedToken } from "../../store/tokens/minted-tokens.js";
import { deviceText } from "./device.js";

const LIMIT_MS = 15_000;

export type TicketTokenAnswer = { ok: true; token: string } | { ok: false; error: string };

export async function requestTicketServiceToken({
  baseUrl,
  accessToken,
  device,
}: {
  baseUrl: string;
  accessToken: string;
  device: string;
}): Promise<TicketTokenAnswer> {
  // The request body carries the user's access token, so the address is checked before anything is
  // sent.
  if (!mayCarryToken(baseUrl)) {
    const error = `${baseUrl} is not an https address, so the Quellan sign-in is not sent there`;
    return { ok: false, error };
  }
  let response: Response;
  try {
    response = await fetch(`${baseUrl}/api/v1/auth/quellan/token`, {
      method: "POST",
      headers: { "content-type": "application/json", accept: "application/json" },
      body: JSON.stringify({ quellan_access_token: accessToken, client: "Plenara", device }),
      signal: AbortSignal.timeout(LIMIT_MS),
    });
  } catch (error) {
    return { ok: false, error: `Marrowby could not be reached (${errorMessage(error)})` };
  }
  const body: unknown = await response.json().catch(() => null);
  // May be `false` or any JSON value at this point, which is why the next line checks its type.
  const token = isObject(body) && isObject(body.data) && body.data.plain_text_token;
  // Only status 201 counts as issued. A 200 with a token in it is reported as a failure.
  if (response.status === 201 && typeof token === "string" && token) return { ok: true, token };
  return { ok: false, error: `${response.status}: ${messageOf(body)}` };
}

/**
 * Prefers the message nested in `error` over the one at the top level. With neither, a 503 is
 * reported as "503: unexpected response".
 */
function messageOf(body: unknown): string {
  if (!isObject(body)) return "unexpected response";
  const inner = isObject(body.error) ? body.error.message : undefined;
  return [inner, body.message].find((text) => typeof text === "string") ?? "unexpected response";
}

/**
 * Gets a token for tickets and time tracking. Without a new sign-in, does so only if this machine has none and the user
 * hasn't disconnected the service. Never throws.
 */
export async function claimTicketServiceToken({
  accessToken,
  deviceId,
  deviceLabel,
  signIn,
  log,
}: {
  accessToken: string;
  deviceId: string;
  deviceLabel: string;
  /** Whether the user is signing in right now. That always requests a new token. */
  signIn: boolean;
  log(line: string): void;
}): Promise<void> {
  try {
    const config = await loadConfig();
    // Outside a sign-in, an explicit `false` means that the user disconnected the service, and a
    // stored token means that there is nothing to get. An undefined setting doesn't block the
    // request.
    if (!signIn && (config.marrowbyFromQuellan === false || mintedTokenPresence().marrowby)) return;
    // A new sign-in lifts an earlier disconnect. This happens before the request, so the setting
    // stays lifted even if no token is issued.
    if (signIn && config.marrowbyFromQuellan === false)
      await updateConfig((current) => {
        delete current.marrowbyFromQuellan;
      });
    const answer = await requestTicketServiceToken({
      baseUrl: marrowbyBaseUrl(config),
      accessToken,
      device: deviceText(deviceId, deviceLabel),
    });
    if (!answer.ok) {
      log(`quellan: Marrowby issued no integration token (${answer.error})`);
      return;
    }
    // Logged as issued only after the token is stored. A failed write goes to the `catch` below.
    await setMintedToken("marrowby", answer.token);
    log("quellan: Marrowby issued an integration token for this device");
  } catch (error) {
    log(`quellan: could not get a Marrowby integration token: ${errorMessage(error)}`);
  }
}
