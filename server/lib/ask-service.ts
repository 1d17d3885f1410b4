import { errorMessage } from "./log.js";

/** How long a service may say nothing, before an answer or in the middle of one. */
const SILENCE_LIMIT_MS = 30_000;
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
  ) {
    super(reason);
  }
}

/** Asks a service outside of this machine. Fails with a `NoAnswerError` alone: a refusal is an answer. */
export async function askService(url: string, request: ServiceRequest = {}): Promise<ServiceAnswer> {
  const { method = "GET", headers, json, limitMs, signal, fetchFn = fetch } = request;
  const stop = new AbortController();
  const stopFor = (reason: string) => () => stop.abort(new Error(reason));
  const cut = () => stop.abort(signal?.reason);
  const limit = limitMs && setTimeout(stopFor(`it did not answer within ${limitMs / 1000} s`), limitMs);
  const silence = setTimeout(stopFor(`it said nothing for ${SILENCE_LIMIT_MS / 1000} s`), SILENCE_LIMIT_MS);
  signal?.addEventListener("abort", cut);
  try {
    if (signal?.aborted) throw new NoAnswerError(errorMessage(signal.reason), false);
    const response = await fetchFn(url, {
      method,
      headers: { accept: "application/json", ...(json !== undefined && JSON_BODY), ...headers },
      ...(json !== undefined && { body: JSON.stringify(json) }),
      signal: stop.signal,
    });
    const text = await readBody(response, () => silence.refresh());
    return { status: response.status, ok: response.ok, headers: response.headers, text };
  } catch (error) {
    if (error instanceof NoAnswerError) throw error;
    const cause = stop.signal.aborted ? stop.signal.reason : error;
    throw new NoAnswerError(reasonOf(cause), !neverConnected(cause));
  } finally {
    clearTimeout(limit);
    clearTimeout(silence);
    signal?.removeEventListener("abort", cut);
  }
}

const JSON_BODY = { "content-type": "application/json" };

async function readBody(response: Response, onPiece: () => void): Promise<string> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  onPiece();
  for await (const piece of response.body ?? []) {
    onPiece();
    pieces.push(piece);
    length += piece.length;
    if (length > MAX_BODY_BYTES) throw new Error("its answer is too long");
  }
  return Buffer.concat(pieces).toString("utf8");
}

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

function neverConnected(error: unknown): boolean {
  const cause = error instanceof Error ? error.cause : undefined;
  const code = typeof cause === "object" && cause !== null ? Reflect.get(cause, "code") : undefined;
  return typeof code === "string" && BEFORE_CONNECTION.has(code);
}
