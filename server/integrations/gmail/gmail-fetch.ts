import { posix } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { isObject, parseJson } from "../../../common/json.js";
import type { GmailOptions } from "../../agents/google-services.js";
import { ENDPOINTS } from "../../lib/endpoints.js";
import { fetchOutside, type OutsideAnswer } from "../../lib/outside-fetch.js";
import { dropAccessToken, getGmailAccessToken } from "../mail/google-token.js";

/** Gmail refused a request. Status 0 means that this client refused it before sending. */
export class GmailApiError extends Error {
  override name = "GmailApiError";
  readonly status: number;
  /** Whether Gmail still asked us to slow down after the last wait. */
  readonly rateLimited: boolean;

  constructor(message: string, status: number, rateLimited = false) {
    super(message);
    this.status = status;
    this.rateLimited = rateLimited;
  }
}

const RATE_LIMIT_WAITS_MS: readonly number[] = [5_000, 10_000, 20_000, 30_000];
const SERVER_ERROR_WAITS_MS: readonly number[] = [250, 500];

export function gmailHost(): string {
  return process.env.PLENARA_GMAIL_URL || ENDPOINTS.gmail;
}

export const MAILBOX_PATH = "/gmail/v1/users/me";

/** How long a request may still wait before it is sent again. Rate limits and server errors have separate lists. */
export class RetryWaits {
  private readonly rateLimit = [...RATE_LIMIT_WAITS_MS];
  private readonly serverError = [...SERVER_ERROR_WAITS_MS];

  /** Returns the next wait in milliseconds. Undefined if none is left, or if waiting wouldn't help. */
  next(status: number, isRateLimited: boolean): number | undefined {
    if (isRateLimited) return this.rateLimit.shift();
    return status >= 500 && status <= 599 ? this.serverError.shift() : undefined;
  }
}

export function sleepOf({ sleep, signal }: GmailOptions): (ms: number) => Promise<unknown> {
  return sleep ?? ((ms) => pause(ms, undefined, { signal }));
}

interface GmailRequest {
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  /** Receives a successful response piece by piece. The returned body is then empty. */
  take?(piece: Uint8Array): Promise<void> | void;
}

/** Sends a request with the account's token. Refuses every request that would send mail. */
export async function gmailFetch(
  url: string,
  { take, ...request }: GmailRequest = {},
  options: GmailOptions = {},
): Promise<OutsideAnswer> {
  if (hitsSendEndpoint(url, request.body)) {
    throw new GmailApiError(
      `Refused: this client has no send capability (matched a Gmail send endpoint): ${url}`,
      0,
    );
  }
  const { getToken = () => getGmailAccessToken({ fetch: options.fetch }), fetch, signal } = options;
  const token = await getToken();
  const waits = new RetryWaits();
  const init = { ...request, headers: { ...request.headers, authorization: `Bearer ${token}` } };
  for (;;) {
    const answer = await fetchOutside(url, init, { service: "Google", fetch, signal, take });
    if (answer.ok) return answer;
    const { status } = answer;
    if (status === 401) dropAccessToken(token);
    const body = parseJson(answer.body.toString());
    const isRateLimited = isRateLimit(status, body);
    const waitMs = waits.next(status, isRateLimited);
    if (waitMs === undefined) {
      throw new GmailApiError(messageOf(body) ?? `Gmail returned ${status}`, status, isRateLimited);
    }
    await sleepOf(options)(waitMs);
  }
}

export function mailboxUrl(path: string): string {
  return `${gmailHost()}${MAILBOX_PATH}/${path}`;
}

export async function gmailJson<T>(path: string, options: GmailOptions = {}): Promise<T> {
  return jsonOf<T>(await gmailFetch(mailboxUrl(path), {}, options));
}

export async function gmailChange<T>(
  method: "POST" | "PUT",
  path: string,
  change: unknown,
  options: GmailOptions = {},
): Promise<T> {
  const headers = { "content-type": "application/json" };
  const request = { method, headers, body: JSON.stringify(change) };
  return jsonOf<T>(await gmailFetch(mailboxUrl(path), request, options));
}

function jsonOf<T>({ body, status }: OutsideAnswer): T {
  try {
    return JSON.parse(body.toString());
  } catch {
    throw new GmailApiError("Gmail's answer could not be read.", status);
  }
}

const RATE_LIMIT_REASONS: readonly unknown[] = ["rateLimitExceeded", "userRateLimitExceeded"];

export function isRateLimit(status: number, body: unknown): boolean {
  if (status === 429) return true;
  const error = status === 403 && isObject(body) && isObject(body.error) ? body.error : {};
  const reasons: unknown[] = Array.isArray(error.errors) ? error.errors : [];
  return reasons.some((entry) => isObject(entry) && RATE_LIMIT_REASONS.includes(entry.reason));
}

function messageOf(body: unknown): string | null {
  const error = isObject(body) && isObject(body.error) ? body.error : {};
  return typeof error.message === "string" && error.message ? error.message : null;
}

/**
 * Checks whether a request would send mail, even if that is hidden in a batch or behind escapes. A request whose
 * address can't be parsed counts as well.
 */
export function hitsSendEndpoint(url: string, body?: string): boolean {
  if (isSendAddress(url)) return true;
  return (body ?? "").split(/\r\n|\r|\n/).some((line) => {
    const address = /^[ \t]*[A-Za-z]+\s+(\S+)/.exec(line)?.[1];
    return address !== undefined && isSendAddress(address, `${gmailHost()}${MAILBOX_PATH}/`);
  });
}

function isSendAddress(address: string, base?: string): boolean {
  if (!URL.canParse(address, base)) return true;
  const path = new URL(address, base).pathname.split("/").map(decodeSegment).join("/");
  // Normalize the path after decoding it, because escaped slashes and dots can change it too.
  return /(?:messages|drafts)\/send\b/i.test(posix.normalize(path));
}

function decodeSegment(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment.replace(/%[0-9a-f]{2}/gi, (code) => {
      try {
        return decodeURIComponent(code);
      } catch {
        return code;
      }
    });
  }
}
