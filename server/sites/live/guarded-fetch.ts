import {
  type IncomingHttpHeaders,
  type IncomingMessage,
  Agent as PlainAgent,
  request as plainRequest,
} from "node:http";
import { Agent as SecureAgent, request as secureRequest } from "node:https";
import { errorMessage } from "../../lib/log.js";
import {
  assertNoPrivateAddress,
  hostOf,
  lookUpPublic,
  PrivateAddressError,
  resolvePublic,
} from "../../lib/public-addresses.js";
import { type Certificate, readCertificate } from "./certificate.js";
import { readText } from "./read-text.js";

export interface FetchResult {
  /** The requested address. */
  url: string;
  /** 0 if no request was sent, or if there was no readable answer. */
  status: number;
  /** The full address to which the answer redirects; null if it doesn't. */
  location: string | null;
  headers: IncomingHttpHeaders;
  /** Empty unless the caller asked for the content. */
  body: string;
  error: string | null;
  /** Whether the request was refused, because the host is on this machine or in its network. */
  refused: boolean;
}

/** The network functions for checks of a live site. */
export interface LiveNet {
  /** Follows no redirects. Never throws. */
  fetch(url: string, options?: { body?: boolean }): Promise<FetchResult>;
  certificate(host: string): Promise<Certificate>;
  resolve(name: string): Promise<string[]>;
  now(): number;
}

const FETCH_LIMIT_MS = 10_000;
/** How many addresses of a list are fetched in parallel. */
export const FETCHES_AT_ONCE = 8;
/** An unwanted body is read up to this size, because that costs less than a new connection. */
const DRAINED_BYTES = 64 * 1024;

/** These headers say which program sends the request, because many firewalls otherwise answer 403. */
const HEADERS = {
  "user-agent": "Mozilla/5.0 (compatible; Plenara site check)",
  accept: "text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8",
  "accept-encoding": "identity",
};

interface Agents {
  "http:": PlainAgent;
  "https:": SecureAgent;
}

/** Runs a task with access to live sites. Keeps connections open for further pages of a host, until the task ends. */
export async function withLiveNet<T>(signal: AbortSignal, task: (net: LiveNet) => Promise<T>): Promise<T> {
  const options = { keepAlive: true, maxFreeSockets: FETCHES_AT_ONCE, lookup: lookUpPublic };
  const agents = { "http:": new PlainAgent(options), "https:": new SecureAgent(options) };
  try {
    return await task({
      fetch: (url, { body = false } = {}) => guardedFetch(url, body, agents, signal),
      certificate: (host) => readCertificate(host, signal, FETCH_LIMIT_MS),
      resolve: resolvePublic,
      now: Date.now,
    });
  } finally {
    for (const agent of Object.values(agents)) agent.destroy();
  }
}

async function guardedFetch(
  url: string,
  wantsBody: boolean,
  agents: Agents,
  signal: AbortSignal,
): Promise<FetchResult> {
  const limit = AbortSignal.timeout(FETCH_LIMIT_MS);
  const nothing = { url, status: 0, location: null, headers: {}, body: "", error: null, refused: false };
  try {
    const response = await send(new URL(url), agents, AbortSignal.any([signal, limit]));
    const { statusCode: status = 0, headers } = response;
    // Read the `location` header as UTF-8, as browsers do. Node has decoded it as Latin-1.
    const rawLocation = headers.location && Buffer.from(headers.location, "latin1").toString("utf8");
    const location = rawLocation === undefined ? null : new URL(rawLocation, url).href;
    if (!wantsBody) drain(response);
    const body = wantsBody ? await readText(response, headers["content-encoding"]) : "";
    return { ...nothing, status, location, headers, body };
  } catch (error) {
    const message = limit.aborted ? `timed out after ${FETCH_LIMIT_MS / 1000} s` : errorMessage(error);
    return { ...nothing, error: message, refused: error instanceof PrivateAddressError };
  }
}

async function send(url: URL, agents: Agents, signal: AbortSignal): Promise<IncomingMessage> {
  const host = hostOf(url);
  assertNoPrivateAddress(host);
  if (url.protocol !== "http:" && url.protocol !== "https:") throw new Error("is not a web address");
  const request = url.protocol === "http:" ? plainRequest : secureRequest;
  const options = {
    agent: agents[url.protocol],
    host,
    port: url.port || undefined,
    path: `${url.pathname}${url.search}`,
    headers: { ...HEADERS, host: url.host },
    signal,
  };
  const ask = () =>
    new Promise<IncomingMessage>((resolve, reject) => {
      const sent = request(options, resolve);
      sent.on("error", (error) => reject(sent.reusedSocket ? new StaleConnectionError(error) : error));
      sent.end();
    });
  try {
    return await ask();
  } catch (error) {
    if (!(error instanceof StaleConnectionError)) throw error;
    if (signal.aborted) throw error.cause;
    // Try again, because the host had already closed the connection that we kept.
    return ask().catch((again: unknown) => {
      throw again instanceof StaleConnectionError ? again.cause : again;
    });
  }
}

class StaleConnectionError extends Error {
  constructor(override readonly cause: Error) {
    super(cause.message);
  }
}

/**
 * Reads a short unwanted body to its end, so that the connection can be used again. Closes the connection if the body
 * is long.
 */
function drain(response: IncomingMessage): void {
  let length = 0;
  response.on("error", () => undefined);
  response.on("data", (piece: Buffer) => {
    length += piece.length;
    if (length > DRAINED_BYTES) response.destroy();
  });
}

/** Describes an answer for the output of a check. */
export function describeFetch({ status, error, refused }: FetchResult): string {
  if (refused && error) return error;
  return status === 0 ? `did not answer (${error})` : `returned ${status}`;
}
