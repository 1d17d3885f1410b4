import { errorMessage } from "./log.js";
import { fetchOutside, ServiceUnreachableError } from "./outside-fetch.js";

const MAX_BODY_BYTES = 16 * 1024 * 1024;

/** What a service of somebody else answered, whatever its status. */
export interface ServiceAnswer {
  status: number;
  ok: boolean;
  headers: Headers;
  text: string;
}

export interface ServiceRequest {
  method?: string;
  headers?: Record<string, string>;
  /** Sent as JSON. */
  json?: unknown;
  /** For the whole request; without it only silence ends one. */
  limitMs?: number;
  signal?: AbortSignal | undefined;
  fetchFn?: typeof fetch;
}

/** No answer came, or only the beginning of one. The message tells why. */
export class NoAnswerError extends Error {
  override name = "NoAnswerError";

  constructor(
    reason: string,
    /** Whether the service may have got the request, and done what it asked for. */
    readonly mayHaveArrived: boolean,
    /** We gave up waiting: it may be doing so at this moment. */
    readonly isPending = false,
  ) {
    super(reason);
  }
}

/** Asks a service with JSON. Fails with a `NoAnswerError` alone: a refusal is an answer. */
export async function askService(url: string, request: ServiceRequest = {}): Promise<ServiceAnswer> {
  const { method = "GET", headers, json, limitMs, signal, fetchFn = fetch } = request;
  if (signal?.aborted) throw new NoAnswerError(errorMessage(signal.reason), false);
  const late = new AbortController();
  const limit =
    limitMs &&
    setTimeout(() => late.abort(new Error(`it did not answer within ${limitMs / 1000} s`)), limitMs);
  try {
    const { body, ...answer } = await fetchOutside(
      url,
      {
        method,
        headers: { accept: "application/json", ...(json !== undefined && JSON_BODY), ...headers },
        ...(json !== undefined && { body: JSON.stringify(json) }),
      },
      {
        service: "the service",
        fetch: fetchFn,
        signal: signal ? AbortSignal.any([signal, late.signal]) : late.signal,
        maxBytes: MAX_BODY_BYTES,
      },
    );
    return { ...answer, text: body.toString("utf8") };
  } catch (error) {
    const cause = error instanceof ServiceUnreachableError ? error.cause : error;
    const isPending = late.signal.aborted || signal?.aborted === true;
    throw new NoAnswerError(reasonOf(cause), !neverConnected(cause), isPending);
  } finally {
    clearTimeout(limit);
  }
}

const JSON_BODY = { "content-type": "application/json" };

/** `fetch` says "fetch failed", and hides the reason below. */
function reasonOf(error: unknown): string {
  const cause = error instanceof Error ? error.cause : undefined;
  return cause instanceof Error && cause.message ? cause.message : errorMessage(error);
}

const BEFORE_CONNECTION = new Set([
  "ECONNREFUSED",
  "ENOTFOUND",
  "EAI_AGAIN",
  "EHOSTUNREACH",
  "ENETUNREACH",
  "UND_ERR_CONNECT_TIMEOUT",
]);

/** Whether a failed `fetch` sent nothing, since there was nobody to send it to. */
export function neverConnected(error: unknown): boolean {
  const cause = error instanceof Error ? error.cause : undefined;
  const code = typeof cause === "object" && cause !== null ? Reflect.get(cause, "code") : undefined;
  return typeof code === "string" && BEFORE_CONNECTION.has(code);
}
