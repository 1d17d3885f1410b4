import { request } from "node:http";
import { text } from "node:stream/consumers";
import { isObject } from "../../common/json.js";
import { withoutTrailingSlashes } from "../../common/without-end.js";

/**
 * Thrown if a call to the running server returned no result. `message` is the server's own sentence, or empty if it
 * sent none. If the server didn't answer, `message` is the connection's error. The caller writes the sentence for the
 * user.
 */
export class ServerRpcError extends Error {
  override name = "ServerRpcError";

  constructor(
    message: string,
    /**
     * Null if there was no answer. Then we don't know whether the call was carried out, unless the server was never
     * reached (see `wasReached`).
     */
    readonly status: number | null,
    /** The parsed answer. Undefined if it isn't JSON. */
    readonly body: unknown,
    /** The cause that the server sent with its sentence, or the connection's error. */
    override readonly cause: unknown,
  ) {
    super(message);
  }

  /** Whether the call may have reached the server. If not, nothing has happened. */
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
 * Calls a query of the server at `base`, such as "http://127.0.0.1:4000". The caller gives the type of the procedure's
 * output.
 */
export function query<Output>(base: string, procedure: string, input?: unknown): Promise<Output> {
  const search = input === undefined ? "" : `?input=${encodeURIComponent(JSON.stringify(input))}`;
  return call(base, procedure + search, { method: "GET" });
}

/** Calls a mutation of the server, without a time limit. */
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
 * Sends the request without `fetch`, because that gives up on a call that takes minutes, such as a merge, and hides why
 * a call failed. Each call has a new connection, because a kept one could lead to a server that has been stopped.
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

/**
 * Returns the message of a failed connection. If a host has several addresses, each has its own error, and the error
 * that contains them has no message.
 */
function reasonOf(error: unknown): string {
  const [first] = error instanceof AggregateError ? error.errors : [error];
  return first instanceof Error ? first.message : String(first);
}
