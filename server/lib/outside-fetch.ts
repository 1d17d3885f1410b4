/** How long an outside service may say nothing, before its answer and between two pieces of it. */
export const OUTSIDE_SILENCE_LIMIT_MS = 30_000;
const MAX_BODY_BYTES = 64 * 1024 * 1024;

/** A service that did not answer, or not to the end. A refusal is an answer. */
export class ServiceUnreachableError extends Error {
  override name = "ServiceUnreachableError";

  constructor(service: string, options?: ErrorOptions) {
    super(`${service} could not be reached.`, options);
  }
}

/** The cause where the service took the request and then said nothing, or stopped in the middle of its answer. */
export class SilenceError extends Error {
  override name = "SilenceError";

  constructor(silenceMs: number) {
    super(`it said nothing for ${silenceMs / 1000} s`);
  }
}

/** The service sends more than the caller wants to have. */
export class AnswerTooLongError extends Error {
  override name = "AnswerTooLongError";

  constructor(service: string) {
    super(`The answer of ${service} is too long.`);
  }
}

/** What went wrong at the caller's, such as a full disk, is not the service's fault. */
class TakeError extends Error {}

export interface OutsideOptions {
  /** As the user knows it. */
  service: string;
  fetch?: typeof fetch;
  /** The caller's own end; its reason is thrown as it is. */
  signal?: AbortSignal;
  silenceMs?: number;
  maxBytes?: number;
  /**
   * Gets the pieces of a successful answer as they come, and the body is empty. The next one waits until it is done. Its
   * failure is thrown as it is.
   */
  take?(piece: Uint8Array, headers: Headers): Promise<void> | void;
}

export interface OutsideAnswer {
  status: number;
  ok: boolean;
  headers: Headers;
  body: Buffer;
}

/** A request to a service that is not ours, with its whole answer. Never fails for a status. */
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
  // Leaving the loop early ends the connection.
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
