import { isObject } from "../../common/json.js";
import { formatApiError } from "../store/cloud/api-error.js";
import { CLOUD_SILENCE_LIMIT_MS, cloudFetch, withSilenceLimit } from "../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../store/context.js";

/** The team cloud refused a request, in its own words. */
export class CloudRequestError extends Error {
  override name = "CloudRequestError";
  readonly status: number;
  /** Null when it was no JSON. */
  readonly body: unknown;

  constructor(status: number, body: unknown) {
    super(formatApiError(body, status, ""));
    this.status = status;
    this.body = body;
  }

  /** What the answer names as the error, for refusals of one status that mean different things. */
  get reason(): string | null {
    const { error } = isObject(this.body) ? this.body : {};
    return typeof error === "string" ? error : null;
  }
}

/** The same request will be refused for ever. A refused token is renewed by itself. */
export function isPermanentRefusal(error: unknown): boolean {
  if (!(error instanceof CloudRequestError)) return false;
  const { status, reason } = error;
  if (status === 403 && reason === "Invalid API token") return false;
  return status >= 400 && status <= 499 && ![401, 408, 429].includes(status);
}

export interface CloudRequestOptions {
  body?: unknown;
  limitMs?: number;
  signal?: AbortSignal;
}

/**
 * A request with the team's token, which is renewed in `access` when this machine stores a newer one. Undefined for an
 * answer without a body, which many writes get.
 */
export async function requestCloud<T>(
  access: CloudAccess,
  method: string,
  path: string,
  { body, limitMs = CLOUD_SILENCE_LIMIT_MS, signal }: CloudRequestOptions = {},
): Promise<T | undefined> {
  signal?.throwIfAborted();
  const { status, ok, text } = await withSilenceLimit(async (silence) => {
    const response = await cloudFetch(access, `${withoutTrailingSlashes(access.workersUrl)}${path}`, {
      method,
      ...(body !== undefined && {
        headers: { "content-type": "application/json" },
        body: JSON.stringify(body),
      }),
      signal: signal ? AbortSignal.any([signal, silence]) : silence,
    });
    return { status: response.status, ok: response.ok, text: await response.text() };
  }, limitMs);
  if (ok && !text.trim()) return undefined;
  let json: T | null;
  try {
    json = JSON.parse(text);
  } catch {
    json = null;
  }
  if (!ok) throw new CloudRequestError(status, json);
  // A sign-in page of some network in between also answers with 200.
  if (json === null) throw new Error("The team cloud's answer could not be read.");
  return json;
}
