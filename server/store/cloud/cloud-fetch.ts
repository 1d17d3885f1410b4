import { bearer } from "../tokens/bearer.js";
import { getBrainToken } from "../tokens/minted-tokens.js";
import { isInvalidTokenRefusal, recordTokenOutcome, refreshBrainToken } from "./token-outcome.js";

export const CLOUD_SILENCE_LIMIT_MS = 30_000;
/** For what the team cloud has to think about, and for requests that carry files. */
export const CLOUD_LONG_LIMIT_MS = 300_000;

/** The team cloud took a request and said nothing. Asking again would only hold up more callers. */
export class CloudSilentError extends Error {
  override name = "CloudSilentError";

  constructor(limitMs: number) {
    super(`The team cloud did not answer within ${Math.round(limitMs / 1000)} s.`);
  }
}

/** Runs a request, and aborts it through the signal when it is not through in time. */
export async function withSilenceLimit<T>(
  request: (signal: AbortSignal) => Promise<T>,
  limitMs = CLOUD_SILENCE_LIMIT_MS,
): Promise<T> {
  const controller = new AbortController();
  const timer = setTimeout(() => controller.abort(new CloudSilentError(limitMs)), limitMs);
  try {
    return await request(controller.signal);
  } finally {
    clearTimeout(timer);
  }
}

/** What a request needs that carries JSON. */
export function jsonRequest(method: string, body: unknown) {
  return { method, headers: { "content-type": "application/json" }, body: JSON.stringify(body) };
}

/**
 * A request to the team cloud with its token, which is renewed in the settings when this machine stores a newer
 * one. Never fails for a status. Without a signal of its own it fails when no answer begins within 30 s; the
 * body may take longer.
 */
export async function cloudFetch(
  settings: { apiToken: string },
  url: string,
  init: RequestInit = {},
  fetchFn: typeof fetch = fetch,
  limitMs = CLOUD_SILENCE_LIMIT_MS,
): Promise<Response> {
  const send = (token: string) => {
    const headers = new Headers(init.headers);
    headers.set("authorization", bearer(token));
    if (init.signal) return fetchFn(url, { ...init, headers });
    return withSilenceLimit((signal) => fetchFn(url, { ...init, headers, signal }), limitMs);
  };
  const response = await withTokenRefresh(settings, send);
  if (settings.apiToken === getBrainToken()) {
    recordTokenOutcome(settings.apiToken, response.status, response.ok ? null : await peekJson(response));
  }
  return response;
}

/** Sends a request once more when its token was refused and this machine stores a newer one by now. */
export async function withTokenRefresh(
  settings: { apiToken: string },
  request: (token: string) => Promise<Response>,
  isRefusal: (status: number, body: unknown) => boolean = isInvalidTokenRefusal,
): Promise<Response> {
  const response = await request(settings.apiToken);
  if (response.ok || !isRefusal(response.status, await peekJson(response))) return response;
  const newer = await refreshBrainToken(settings.apiToken);
  if (!newer) return response;
  await response.body?.cancel();
  settings.apiToken = newer;
  return request(newer);
}

/** The body as JSON, left unread for the caller; null when it is something else. */
async function peekJson(response: Response): Promise<unknown> {
  try {
    return await response.clone().json();
  } catch {
    return null;
  }
}
