import { isObject, textOf } from "../../../common/json.js";
import { RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";
import { formatApiError } from "./api-error.js";

/**
 * How a request to the team cloud failed: it said no; no answer came, or not to its end; or what came is no answer of
 * its own, such as the sign-in page of some network in between.
 */
export type CloudTrouble = "refused" | "silent" | "unreadable";

interface Details {
  status?: number;
  /** What came as JSON. */
  body?: unknown;
  mayHaveHappened: boolean;
  /** Of a connection that broke. */
  networkCode?: string | undefined;
  code?: RpcErrorCode;
}

/** The one way in which a request to the team cloud fails. Its message is a sentence for the user. */
export class CloudError extends RpcError {
  override name = "CloudError";
  /** 0 when there was none. */
  readonly status: number;
  /** What the cloud said, where that was JSON; else null. */
  readonly body: unknown;
  /**
   * The request asked for a change, and nobody knows whether it was made: look before you ask again, and before you do
   * anything that counts on either.
   */
  readonly mayHaveHappened: boolean;
  readonly networkCode: string | undefined;

  constructor(
    readonly trouble: CloudTrouble,
    sentence: string,
    { status = 0, body = null, mayHaveHappened, networkCode, code = "INTERNAL_SERVER_ERROR" }: Details,
  ) {
    super(code, sentence);
    this.status = status;
    this.body = body;
    this.mayHaveHappened = mayHaveHappened;
    this.networkCode = networkCode;
  }

  /** What the answer names as the error, for refusals of one status that mean different things. */
  get reason(): string | null {
    const { error } = isObject(this.body) ? this.body : {};
    return typeof error === "string" ? error : null;
  }
}

const CODES: Record<number, RpcErrorCode> = { 400: "BAD_REQUEST", 403: "FORBIDDEN", 404: "NOT_FOUND" };

/** Says it in the cloud's own words, where it has any. */
export type TellRefusal = (status: number, body: unknown) => string;

export function refusedBy(
  status: number,
  body: unknown,
  isChange: boolean,
  tell: TellRefusal = tellRefusal,
): CloudError {
  // A server that failed can have done the half of it, or all.
  const mayHaveHappened = isChange && status >= 500;
  return new CloudError("refused", tell(status, isOfDatabase(body) ? null : body), {
    status,
    body,
    mayHaveHappened,
    code: CODES[status],
  });
}

/** What the cloud's database said to the cloud, such as "D1_ERROR: database is locked", tells a person nothing. */
function isOfDatabase(body: unknown): boolean {
  return isObject(body) && [body.error, body.message].some((text) => textOf(text).startsWith("D1_ERROR"));
}

export function tellRefusal(status: number, body: unknown): string {
  const { error, message } = isObject(body) ? body : {};
  if (textOf(error) || textOf(message)) return formatApiError(body, status, "");
  return status >= 500
    ? `The team cloud is in trouble (HTTP ${status}). Try again in a moment.`
    : `The team cloud refused this (HTTP ${status}).`;
}

/** For clients whose refusals have a sentence of their own where the cloud gives no reason. */
export function orElse(sentence: (status: number) => string): TellRefusal {
  return (status, body) => (isObject(body) && textOf(body.error)) || sentence(status);
}

/** The same for work that somebody waits for: "Design upload failed (403): Invalid API token". */
export function failureOf(what: string): TellRefusal {
  return (status, body) => {
    const reason = isObject(body) ? textOf(body.error) : "";
    return `${what} failed (${status})${reason && `: ${reason}`}`;
  };
}

export function silenceOf(limitMs: number, isChange = false): CloudError {
  const sentence = `The team cloud did not answer within ${Math.round(limitMs / 1000)} s.`;
  return new CloudError("silent", sentence, { mayHaveHappened: isChange, code: "TIMEOUT" });
}

export function unreadableAnswer(isChange = false, status = 200, body?: unknown): CloudError {
  const sentence = "The team cloud's answer could not be read.";
  return new CloudError("unreadable", sentence, { status, body, mayHaveHappened: isChange });
}

/** Whether the cloud itself said no with this status. */
export function isRefusal(error: unknown, ...statuses: number[]): error is CloudError {
  if (!(error instanceof CloudError) || error.trouble !== "refused") return false;
  return statuses.length === 0 || statuses.includes(error.status);
}

/** Whether a change was asked for of which nobody knows if it was made. */
export function mayHaveHappened(error: unknown): error is CloudError {
  return error instanceof CloudError && error.mayHaveHappened;
}

/** Whether it is the token that the cloud does not take. */
export function isTokenRefusal(error: unknown): boolean {
  return isRefusal(error, 401) || (isRefusal(error, 403) && error.reason === "Invalid API token");
}

/** Whether the same request will be refused for ever. A refused token is renewed by itself. */
export function isPermanentRefusal(error: unknown): error is CloudError {
  if (!isRefusal(error) || isTokenRefusal(error)) return false;
  return error.status >= 400 && error.status <= 499 && ![408, 429].includes(error.status);
}

/** Whether the cloud kept silent for the whole limit. It will do so with the next request, too. */
export function isSilence(error: unknown): error is CloudError {
  return error instanceof CloudError && error.code === "TIMEOUT";
}

/** Null where the cloud has no such thing, or no such feature yet. */
export async function nullIfMissing<T>(answer: Promise<T>): Promise<T | null> {
  try {
    return await answer;
  } catch (error) {
    if (isRefusal(error, 404)) return null;
    throw error;
  }
}
