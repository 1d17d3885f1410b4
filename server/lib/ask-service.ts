import { errorMessage } from "./log.js";
import { fetchOutside, ServiceUnreachableError } from "./outside-fetch.js";

const MAX_BODY_BYTES = 16 * 1024 * 1024;

/** An outside service's answer, whatever its status. */
export interface ServiceAnswer {
  status: number;
  ok: boolean;
  headers: Headers;
  text: string;
}

export interface ServiceRequest {
  method?: string;
  headers?: Record<string, string>;
  /** The request's body. */
  json?: unknown;
  /** The limit for the whole request. Without it, we only give up if the service is silent for too long. */
  limitMs?: number;
  signal?: AbortSignal | undefined;
  fetchFn?: typeof fetch;
}

/** Thrown if there was no answer, or only the start of one. The message says why. */
export class NoAnswerError extends Error {
  override name = "NoAnswerError";

  constructor(
    reason: string,
    /** Whether the service may have received the request and carried it out. */
    readonly mayHaveArrived: boolean,
    /** Whether we stopped waiting. The service may then still be working on the request. */
    readonly isPending = false,
  ) {
    super(reason);
  }
}

/**
 * Sends a JSON request to a service and returns its answer, even if that is a refusal. Only throws a `NoAnswerError`.
 */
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

/** Returns why a `fetch` failed. Its error only says "fetch failed", and the reason is in the error's cause. */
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

/** Whether a failed `fetch` sent nothing, because it never got a connection. */
export function neverConnected(error: unknown): boolean {
  const cause = error instanceof Error ? error.cause : undefined;
  const code = typeof cause === "object" && cause !== null ? Reflect.get(cause, "code") : undefined;
  return typeof code === "string" && BEFORE_CONNECTION.has(code);
}
