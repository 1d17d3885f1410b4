import { TOKEN_REFUSED } from "../../../common/cloud-token.js";
import { parseJson } from "../../../common/json.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { neverConnected } from "../../lib/ask-service.js";
import { errorCode } from "../../lib/file-error.js";
import {
  AnswerTooLongError,
  fetchOutside,
  type OutsideAnswer,
  type OutsideOptions,
  ServiceUnreachableError,
  SilenceError,
} from "../../lib/outside-fetch.js";
import type { CloudAccess } from "../context.js";
import { bearer } from "../tokens/bearer.js";
import { getBrainToken } from "../tokens/minted-tokens.js";
import { type AnswerShape, FILE, NOTHING } from "./answer-shapes.js";
import {
  CloudError,
  type DescribeRefusal,
  isRefusal,
  mayHaveHappened,
  refusedBy,
  silenceOf,
  unreadableAnswer,
} from "./cloud-error.js";
import { isInvalidTokenRefusal, recordTokenOutcome, refreshBrainToken } from "./token-outcome.js";

export const CLOUD_SILENCE_LIMIT_MS = 30_000;
/** The limit for requests that take the team cloud a long time, and for those that carry files. */
export const CLOUD_LONG_LIMIT_MS = 300_000;

export interface CloudRequest {
  /** Defaults to GET. */
  method?: string;
  /** A value to send as JSON. */
  json?: unknown;
  /** A body to send unchanged, such as a file. Ignored if there is `json`. */
  body?: BodyInit;
  headers?: Record<string, string>;
  /** How long the cloud may stay silent, before its answer or in the middle of it. */
  silenceMs?: number | undefined;
  /** Lets the caller abort the request. The signal's reason is thrown unchanged. */
  signal?: AbortSignal | undefined;
  /** Returns the error message for a refusal. */
  explain?: DescribeRefusal;
  /**
   * Statuses that mean "already done" if an earlier attempt at this change got no answer. Defaults to 404 for a
   * deletion.
   */
  doneBy?: readonly number[] | undefined;
  /** Used instead of `fetch` to send a file as the body. */
  send?: typeof fetch;
}

export interface FileRequest extends CloudRequest {
  maxBytes?: number;
  /** Receives the file in pieces as they arrive. `bytes` is empty then. */
  take?: OutsideOptions["take"];
  /** Whether the file may be a web page. If not, a web page counts as the sign-in page of some network. */
  mayBePage?: boolean;
}

export interface CloudFile {
  bytes: Buffer;
  headers: Headers;
}

/**
 * Sends a request to a team cloud: the machine's own (`getCloudConfig`), or that of the organization in use
 * (`activeOrgCloudConfig`). Always use this function for that. If the token in `cloud` is refused and this machine
 * stores a newer one, replaces it and tries again. Throws a `CloudError`, which says whether a change may have been
 * made anyway.
 */
export function askCloud(
  cloud: CloudAccess,
  path: string,
  answer: typeof NOTHING,
  request?: CloudRequest,
): Promise<void>;
export function askCloud(
  cloud: CloudAccess,
  path: string,
  answer: typeof FILE,
  request?: FileRequest,
): Promise<CloudFile>;
export function askCloud<T>(
  cloud: CloudAccess,
  path: string,
  answer: AnswerShape<T>,
  request?: CloudRequest,
): Promise<T>;
export async function askCloud<T>(
  cloud: CloudAccess,
  path: string,
  wanted: AnswerShape<T> | typeof NOTHING | typeof FILE,
  request: FileRequest = {},
): Promise<T | CloudFile | undefined> {
  const { method = "GET", json, doneBy = method === "DELETE" ? [404] : [] } = request;
  if (doneBy.length === 0) return askOnce(cloud, path, wanted, request);
  const change = JSON.stringify([withoutTrailingSlashes(cloud.workersUrl), method, path, json]);
  try {
    const answer = await askOnce(cloud, path, wanted, request);
    unanswered.delete(change);
    return answer;
  } catch (error) {
    if (mayHaveHappened(error)) unanswered.add(change);
    // Without an answer from the cloud, we still don't know whether the earlier attempt was successful.
    if (mayHaveHappened(error) || !isRefusal(error)) throw error;
    const isDone = unanswered.delete(change) && doneBy.includes(error.status);
    if (isDone && wanted === NOTHING) return undefined;
    const confirmed = isDone && typeof wanted === "object" ? wanted.safeParse(undefined) : null;
    if (confirmed?.success) return confirmed.data;
    throw error;
  }
}

/** Changes with a `doneBy` that got no answer, so nobody knows whether they were made. */
const unanswered = new Set<string>();

export const forgetUnanswered = (): void => unanswered.clear();

async function askOnce<T>(
  cloud: CloudAccess,
  path: string,
  wanted: AnswerShape<T> | typeof NOTHING | typeof FILE,
  request: FileRequest,
): Promise<T | CloudFile | undefined> {
  const isChange = (request.method ?? "GET") !== "GET";
  const answer = await exchange(cloud, path, request, isChange);
  const { status, ok, headers, body } = answer;
  if (!ok) {
    // This page isn't from the cloud, so a status such as 404 says nothing about what the cloud has.
    if (status < 500 && isPage(headers)) throw unreadableAnswer(isChange, status);
    const said = jsonOf(answer) ?? null;
    // For this machine's own token, say what to do, because the cloud's message doesn't. That advice would be wrong for
    // another organization's token, which is renewed by selecting that organization again.
    const isOwnToken = isInvalidTokenRefusal(status, said) && cloud.apiToken === getBrainToken();
    throw refusedBy(status, said, isChange, isOwnToken ? () => TOKEN_REFUSED : request.explain);
  }
  if (wanted === FILE) {
    if (!request.mayBePage && isPage(headers)) throw unreadableAnswer(isChange);
    return { bytes: body, headers };
  }
  const text = body.toString("utf8").trim();
  if (wanted === NOTHING) {
    if (text.startsWith("<") || (text && isPage(headers))) throw unreadableAnswer(isChange);
    return undefined;
  }
  const json = text ? parseJson(text) : undefined;
  const read = text && json === undefined ? null : wanted.safeParse(json);
  if (!read?.success) throw unreadableAnswer(isChange, status, json);
  return read.data;
}

/**
 * Checks whether an answer is a web page. Some networks answer every request with their own sign-in page, and status
 * 200.
 */
function isPage(headers: Headers): boolean {
  return /^text\/html\b/i.test(headers.get("content-type") ?? "") && !headers.has("content-disposition");
}

async function exchange(
  cloud: CloudAccess,
  path: string,
  request: FileRequest,
  isChange: boolean,
): Promise<OutsideAnswer> {
  const { method = "GET", json, signal, take, maxBytes, send, mayBePage } = request;
  const { silenceMs = CLOUD_SILENCE_LIMIT_MS } = request;
  const url = `${withoutTrailingSlashes(cloud.workersUrl)}${path}`;
  const headers = new Headers(request.headers);
  if (json !== undefined) headers.set("content-type", "application/json");
  const body = json === undefined ? request.body : JSON.stringify(json);
  const options: OutsideOptions = {
    service: "The team cloud",
    silenceMs,
    ...(signal && { signal }),
    ...(send && { fetch: send }),
    ...(maxBytes !== undefined && { maxBytes }),
    ...(take && {
      take(piece, got) {
        if (!mayBePage && isPage(got)) throw unreadableAnswer(isChange);
        return take(piece, got);
      },
    }),
  };
  const ask = async (token: string) => {
    headers.set("authorization", bearer(token));
    try {
      return await fetchOutside(url, { method, headers, ...(body !== undefined && { body }) }, options);
    } catch (error) {
      throw troubleOf(error, silenceMs, isChange);
    }
  };
  return withTokenRefresh(cloud, ask);
}

/** Sends a request again if its token was refused and this machine now stores a newer one. */
async function withTokenRefresh(
  cloud: CloudAccess,
  ask: (token: string) => Promise<OutsideAnswer>,
): Promise<OutsideAnswer> {
  let answer = await ask(cloud.apiToken);
  if (isInvalidTokenRefusal(answer.status, jsonOf(answer))) {
    const newer = await refreshBrainToken(cloud);
    if (newer) {
      cloud.apiToken = newer;
      answer = await ask(newer);
    }
  }
  if (cloud.apiToken === getBrainToken()) {
    recordTokenOutcome(cloud.apiToken, answer.status, answer.ok ? null : jsonOf(answer));
  }
  return answer;
}

const jsonOf = ({ ok, body }: OutsideAnswer) => (ok ? undefined : parseJson(body.toString("utf8")));

function troubleOf(error: unknown, silenceMs: number, isChange: boolean): unknown {
  if (error instanceof AnswerTooLongError) return unreadableAnswer(isChange);
  if (!(error instanceof ServiceUnreachableError)) return error;
  const { cause } = error;
  const below = cause instanceof Error ? cause.cause : undefined;
  if (cause instanceof SilenceError || below instanceof SilenceError) return silenceOf(silenceMs, isChange);
  return new CloudError("silent", error.message, {
    mayHaveHappened: isChange && !neverConnected(cause),
    networkCode: errorCode(cause) ?? errorCode(below),
  });
}
