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
  isRefusal,
  mayHaveHappened,
  refusedBy,
  silenceOf,
  type TellRefusal,
  unreadableAnswer,
} from "./cloud-error.js";
import { isInvalidTokenRefusal, recordTokenOutcome, refreshBrainToken } from "./token-outcome.js";

export const CLOUD_SILENCE_LIMIT_MS = 30_000;
/** For what the team cloud has to think about, and for requests that carry files. */
export const CLOUD_LONG_LIMIT_MS = 300_000;

export interface CloudRequest {
  /** GET, if not said. */
  method?: string;
  /** Sent as JSON. */
  json?: unknown;
  /** Sent as it is. */
  body?: BodyInit;
  headers?: Record<string, string>;
  /** How long the cloud may say nothing, before its answer and in the middle of it. */
  silenceMs?: number | undefined;
  /** The caller's own end; its reason is thrown as it is. */
  signal?: AbortSignal | undefined;
  /** What to say for a refusal. */
  tell?: TellRefusal;
  /**
   * Refusals that mean "done already" where this change was asked for before and the answer got lost. For a deletion
   * that is 404.
   */
  doneBy?: readonly number[] | undefined;
  /** Brings the body, where that is a file. */
  send?: typeof fetch;
}

export interface FileRequest extends CloudRequest {
  maxBytes?: number;
  /** Gets the file's pieces as they come, and `bytes` is empty. */
  take?: OutsideOptions["take"];
  /** The file can be a web page, which can't be told from the sign-in page of some network. */
  mayBePage?: boolean;
}

export interface CloudFile {
  bytes: Buffer;
  headers: Headers;
}

/**
 * The one way to ask a team cloud: the machine's own (`getCloudConfig`), or that of the organization in use
 * (`activeOrgCloudConfig`). A refused token is renewed in `cloud` when this machine stores a newer one. Fails with a
 * `CloudError` alone, which tells whether a change may have been made all the same.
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
    // Who could not even be reached has not answered.
    if (mayHaveHappened(error) || !isRefusal(error)) throw error;
    const isDone = unanswered.delete(change) && doneBy.includes(error.status);
    if (isDone && wanted === NOTHING) return undefined;
    const confirmed = isDone && typeof wanted === "object" ? wanted.safeParse(undefined) : null;
    if (confirmed?.success) return confirmed.data;
    throw error;
  }
}

/** Changes with a `doneBy` of which nobody knows whether they were made. */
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
    // Another one's page says nothing about what the cloud has, such as "not found".
    if (status < 500 && isPage(headers)) throw unreadableAnswer(isChange, status);
    const said = jsonOf(answer) ?? null;
    // The cloud's own words don't say what to do about it. That of another organization is renewed by choosing it again.
    const isOwnToken = isInvalidTokenRefusal(status, said) && cloud.apiToken === getBrainToken();
    throw refusedBy(status, said, isChange, isOwnToken ? () => TOKEN_REFUSED : request.tell);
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

/** Some networks answer every request with their own sign-in page, and status 200. */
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

/** Sends a request once more when its token was refused and this machine stores a newer one by now. */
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
