import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";

export interface CloudRequest {
  method: string;
  /** Not decoded, so that tests can check how it was encoded. */
  path: string;
  query: Record<string, string>;
  /** The bearer token, without "Bearer". */
  token?: string;
  headers: IncomingMessage["headers"];
  /** The parsed JSON, or the text if it isn't JSON. Undefined if empty. */
  body: unknown;
  /** The body as text. */
  text: string;
  bytes: Uint8Array;
}

/** The response: JSON, or any text. */
export interface CloudReply {
  /** Defaults to 200. */
  status?: number;
  json?: unknown;
  text?: string;
  bytes?: Uint8Array;
  headers?: Record<string, string>;
  delayMs?: number;
  /** Closes the connection instead of responding. */
  drop?: boolean;
  /** Closes the connection in the middle of the response. */
  breaksOff?: boolean;
  /** Sends the first half of the response, then nothing more. */
  stalls?: boolean;
  /** Accepts the request, but never responds. */
  silent?: boolean;
}

export interface Replacement extends CloudReply {
  /** How many requests this applies to. Defaults to all. */
  times?: number;
}

/** Handles a request. `parts` are the parts of the path that match `*` or `**`, decoded. */
export type CloudHandler = (
  request: CloudRequest,
  ...parts: string[]
) => CloudReply | undefined | Promise<CloudReply | undefined>;

/** For example "GET /api/projects/*". `*` matches one part of the path, `**` at the end matches the rest. */
export type Route = `${string} /${string}`;

/** Returns the parts of the path that match `*` or `**`. Undefined if the route doesn't match. */
export function matchRoute(route: Route, { method, path }: CloudRequest): string[] | undefined {
  const [wantedMethod, wantedPath = ""] = route.split(" ");
  if (wantedMethod !== "*" && wantedMethod !== method) return undefined;
  const wanted = wantedPath.split("/");
  const given = path.split("/");
  const open: string[] = [];
  for (const [index, part] of wanted.entries()) {
    if (part === "**") return [...open, given.slice(index).map(decodeURIComponent).join("/")];
    const word = given[index];
    if (word === undefined) return undefined;
    if (part === "*") open.push(decodeURIComponent(word));
    else if (part !== word) return undefined;
  }
  return wanted.length === given.length ? open : undefined;
}

/** Starts a server on the loopback address that passes each request to one function. */
export async function listenOnLoopback(
  answer: (request: CloudRequest) => Promise<CloudReply>,
): Promise<{ url: string; close(): Promise<void> }> {
  const server = createServer((request, response) => {
    void readRequest(request)
      .then(answer)
      .catch((error): CloudReply => ({ status: 500, json: { error: `Stand-in: ${String(error)}` } }))
      .then((reply) => send(response, reply));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();
  const port = typeof address === "object" && address ? address.port : 0;
  return { url: `http://127.0.0.1:${port}`, close: () => closeServer(server) };
}

/** Also closes connections that wait for a response or are kept open for the next request. */
export function closeServer(server: Server): Promise<void> {
  return new Promise((resolve) => {
    server.close(() => resolve());
    server.closeAllConnections();
  });
}

async function readRequest(request: IncomingMessage): Promise<CloudRequest> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  const bytes = Buffer.concat(chunks);
  const text = bytes.toString("utf8");
  const [path = "/", query = ""] = (request.url ?? "/").split("?");
  const token = /^Bearer (.+)$/i.exec(request.headers.authorization ?? "")?.[1];
  return {
    method: request.method ?? "GET",
    path,
    query: Object.fromEntries(new URLSearchParams(query)),
    ...(token ? { token } : {}),
    headers: request.headers,
    body: parseBody(text),
    text,
    bytes,
  };
}

function parseBody(text: string): unknown {
  if (!text) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

async function send(response: ServerResponse, reply: CloudReply): Promise<void> {
  if (reply.delayMs) await sleep(reply.delayMs);
  if (reply.silent) return;
  if (reply.drop) {
    response.destroy();
    return;
  }
  const type = reply.text === undefined ? "application/json" : "text/html";
  const text = reply.text ?? (reply.json === undefined ? "" : JSON.stringify(reply.json));
  const body = Buffer.from(reply.bytes ?? Buffer.from(text));
  response.writeHead(reply.status ?? 200, { "content-type": type, ...reply.headers });
  if (reply.stalls) response.write(body.subarray(0, Math.ceil(body.length / 2)));
  else if (!reply.breaksOff) response.end(body);
  else response.write(body.subarray(0, body.length / 2), () => response.destroy());
}
