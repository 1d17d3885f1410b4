import { request } from "node:http";
import { text } from "node:stream/consumers";
import { isObject } from "../../common/json.js";
import { withoutTrailingSlashes } from "../../common/without-end.js";

/**
 * A call of the running server that gave no result. The caller words the sentence: `message` holds the server's
 * own one and is empty when it gave none; without an answer it is the connection's failure.
 */
export class ServerRpcError extends Error {
  override name = "ServerRpcError";

  constructor(
    message: string,
    /**
     * Null when no answer came: then nobody knows whether the call was carried out, unless the server was never reached
     * (`wasReached`).
     */
    readonly status: number | null,
    /** The parsed answer; undefined when it is no JSON. */
    readonly body: unknown,
    /** What the server gave with its sentence, or the connection's error. */
    override readonly cause: unknown,
  ) {
    super(message);
  }

  /** False when there was no connection, so that nothing has happened. */
  get wasReached(): boolean {
    return this.status !== null || !failedToConnect(this.cause);
  }
}

function failedToConnect(error: unknown): boolean {
  const [first] = error instanceof AggregateError ? error.errors : [error];
  const call: unknown = isObject(first) ? first.syscall : undefined;
  return call === "connect" || call === "getaddrinfo";
}

/**
 * Asks a procedure of the server at `base`, as "http://127.0.0.1:4000". The type of the answer is the procedure's
 * own, which the caller names.
 */
export function query<Output>(base: string, procedure: string, input?: unknown): Promise<Output> {
  const search = input === undefined ? "" : `?input=${encodeURIComponent(JSON.stringify(input))}`;
  return call(base, procedure + search, { method: "GET" });
}

/** Has a procedure change something, however long that takes. */
export function mutate<Output>(base: string, procedure: string, input: unknown): Promise<Output> {
  const headers = { "content-type": "application/json" };
  return call(base, procedure, { method: "POST", headers }, JSON.stringify(input));
}

interface Answer<Output> {
  result?: { data: Output };
  error?: { message?: unknown; data?: { cause?: unknown } };
}

async function call<Output>(base: string, path: string, options: object, content?: string): Promise<Output> {
  const url = `${withoutTrailingSlashes(base)}/trpc/${path}`;
  const { status, answer } = await send(url, options, content).catch((error: unknown) => {
    throw new ServerRpcError(reasonOf(error), null, undefined, error);
  });
  const body = parse<Answer<Output>>(answer);
  if (status >= 200 && status < 300 && body?.result) return body.result.data;
  const message = body?.error?.message;
  throw new ServerRpcError(
    typeof message === "string" ? message : "",
    status,
    body,
    body?.error?.data?.cause ?? undefined,
  );
}

/**
 * `fetch` would give up on a call that merges for minutes, and hide why another failed. A kept connection would
 * lead to a server that was stopped meanwhile.
 */
function send(url: string, options: object, content = ""): Promise<{ status: number; answer: string }> {
  return new Promise((resolve, reject) => {
    const outgoing = request(url, { ...options, agent: false }, (response) => {
      text(response).then((answer) => resolve({ status: response.statusCode ?? 0, answer }), reject);
    });
    outgoing.on("error", reject);
    outgoing.end(content);
  });
}

function parse<Value>(answer: string): Value | undefined {
  try {
    return JSON.parse(answer);
  } catch {
    return undefined;
  }
}

/** A name with several addresses fails with one error for each, and no words of its own. */
function reasonOf(error: unknown): string {
  const [first] = error instanceof AggregateError ? error.errors : [error];
  return first instanceof Error ? first.message : String(first);
}
