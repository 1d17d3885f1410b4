/** How long an outside service may be silent, before its answer and between two pieces of it. */
export const OUTSIDE_SILENCE_LIMIT_MS = 30_000;
const MAX_BODY_BYTES = 64 * 1024 * 1024;

/**
 * Thrown if a service didn't answer, or not completely. Not thrown if the service refused the request, because that is
 * an answer.
 */
export class ServiceUnreachableError extends Error {
  override name = "ServiceUnreachableError";

  constructor(service: string, options?: ErrorOptions) {
    super(`${service} could not be reached.`, options);
  }
}

/**
 * The cause of a `ServiceUnreachableError` if the service was silent for too long, before its answer or in the middle
 * of it.
 */
export class SilenceError extends Error {
  override name = "SilenceError";

  constructor(silenceMs: number) {
    super(`it said nothing for ${silenceMs / 1000} s`);
  }
}

/** Thrown if the service sends more than the caller accepts. */
export class AnswerTooLongError extends Error {
  override name = "AnswerTooLongError";

  constructor(service: string) {
    super(`The answer of ${service} is too long.`);
  }
}

/** Wraps an error of the caller's `take`, such as a full disk, because that isn't the service's fault. */
class TakeError extends Error {}

export interface OutsideOptions {
  /** The service's name, as the user knows it. */
  service: string;
  fetch?: typeof fetch;
  /** Stops the request. Its reason is thrown unchanged. */
  signal?: AbortSignal;
  silenceMs?: number;
  maxBytes?: number;
  /**
   * Receives a successful answer piece by piece, and the returned body is then empty. The next piece waits until this
   * one is handled. Errors that this function throws are passed on unchanged.
   */
  take?(piece: Uint8Array, headers: Headers): Promise<void> | void;
}

export interface OutsideAnswer {
  status: number;
  ok: boolean;
  headers: Headers;
  body: Buffer;
}

/** Sends a request to an outside service and returns its complete answer. Never throws because of a status. */
export async function fetchOutside(
  url: string,
  init: Omit<RequestInit, "signal">,
  options: OutsideOptions,
): Promise<OutsideAnswer> {
  const { service, fetch: send = fetch, signal, silenceMs = OUTSIDE_SILENCE_LIMIT_MS } = options;
  signal?.throwIfAborted();
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(new SilenceError(silenceMs)), silenceMs);
  const stop = signal ? AbortSignal.any([signal, silence.signal]) : silence.signal;
  try {
    const response = await send(url, { ...init, signal: stop });
    const { status, ok, headers } = response;
    return { status, ok, headers, body: await readBody(response, options, () => timer.refresh()) };
  } catch (error) {
    signal?.throwIfAborted();
    if (error instanceof AnswerTooLongError) throw error;
    if (error instanceof TakeError) throw error.cause;
    throw new ServiceUnreachableError(service, { cause: error });
  } finally {
    clearTimeout(timer);
  }
}

async function readBody(
  response: Response,
  { service, maxBytes = MAX_BODY_BYTES, take }: OutsideOptions,
  heard: () => void,
): Promise<Buffer> {
  if (!response.body) return Buffer.alloc(0);
  const pieces: Uint8Array[] = [];
  let length = 0;
  // Throwing inside this loop also closes the connection, so the service stops sending.
  for await (const piece of response.body) {
    heard();
    length += piece.length;
    if (length > maxBytes) throw new AnswerTooLongError(service);
    if (take && response.ok) await give(() => take(piece, response.headers));
    else pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

async function give(take: () => Promise<void> | void): Promise<void> {
  try {
    await take();
  } catch (cause) {
    throw new TakeError(undefined, { cause });
  }
}
