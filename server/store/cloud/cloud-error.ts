import { isObject, textOf } from "../../../common/json.js";
import { RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";
import { formatApiError } from "./api-error.js";

/**
 * How a request to the team cloud failed. "refused": the cloud said no. "silent": there was no answer, or only a part
 * of it. "unreadable": the answer wasn't what the cloud sends, for example the sign-in page of some network.
 */
export type CloudTrouble = "refused" | "silent" | "unreadable";

interface Details {
  status?: number;
  /** The answer's JSON. */
  body?: unknown;
  mayHaveHappened: boolean;
  /** The error code if a connection broke. */
  networkCode?: string | undefined;
  code?: RpcErrorCode;
}

/** The error of every failed request to the team cloud. Its message is a sentence for the user. */
export class CloudError extends RpcError {
  override name = "CloudError";
  /** 0 if there was no answer. */
  readonly status: number;
  /** The answer's JSON. Null if it had none. */
  readonly body: unknown;
  /**
   * Whether the request was for a change that may have been made anyway. If so, check that before you repeat the
   * request or rely on either result.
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

  /** The error that the answer names. It tells refusals with the same status apart. Null if there is none. */
  get reason(): string | null {
    const { error } = isObject(this.body) ? this.body : {};
    return typeof error === "string" ? error : null;
  }
}

const CODES: Record<number, RpcErrorCode> = { 400: "BAD_REQUEST", 403: "FORBIDDEN", 404: "NOT_FOUND" };

/** Returns the message for a refusal, in the cloud's own words if it has any. */
export type DescribeRefusal = (status: number, body: unknown) => string;

export function refusedBy(
  status: number,
  body: unknown,
  isChange: boolean,
  explain: DescribeRefusal = describeRefusal,
): CloudError {
  // A server that failed may still have made the change, or a part of it.
  const mayHaveHappened = isChange && status >= 500;
  return new CloudError("refused", explain(status, isOfDatabase(body) ? null : body), {
    status,
    body,
    mayHaveHappened,
    code: CODES[status],
  });
}

/**
 * Checks for errors of the cloud's database, such as "D1_ERROR: database is locked". They aren't shown, because they
 * wouldn't help the user.
 */
function isOfDatabase(body: unknown): boolean {
  return isObject(body) && [body.error, body.message].some((text) => textOf(text).startsWith("D1_ERROR"));
}

export function describeRefusal(status: number, body: unknown): string {
  const { error, message } = isObject(body) ? body : {};
  if (textOf(error) || textOf(message)) return formatApiError(body, status, "");
  return status >= 500
    ? `The team cloud has a problem (HTTP ${status}). Try again in a moment.`
    : `The team cloud refused this (HTTP ${status}).`;
}

/** Returns a function that describes a refusal with the cloud's reason, or with this sentence if there is none. */
export function reasonOr(sentence: (status: number) => string): DescribeRefusal {
  return (status, body) => (isObject(body) && textOf(body.error)) || sentence(status);
}

/**
 * Returns a function that describes what failed, with the cloud's reason: "Design upload failed (403): Invalid API
 * token".
 */
export function failureOf(what: string): DescribeRefusal {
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

/** Checks whether the cloud itself refused the request, with one of these statuses if any are given. */
export function isRefusal(error: unknown, ...statuses: number[]): error is CloudError {
  if (!(error instanceof CloudError) || error.trouble !== "refused") return false;
  return statuses.length === 0 || statuses.includes(error.status);
}

/** Checks whether the request was for a change that may have been made anyway. */
export function mayHaveHappened(error: unknown): error is CloudError {
  return error instanceof CloudError && error.mayHaveHappened;
}

/** Checks whether the cloud refused the token. */
export function isTokenRefusal(error: unknown): boolean {
  return isRefusal(error, 401) || (isRefusal(error, 403) && error.reason === "Invalid API token");
}

/**
 * Checks whether the cloud would refuse the same request every time. A refused token doesn't count, because it is
 * renewed automatically.
 */
export function isPermanentRefusal(error: unknown): error is CloudError {
  if (!isRefusal(error) || isTokenRefusal(error)) return false;
  return error.status >= 400 && error.status <= 499 && ![408, 429].includes(error.status);
}

/**
 * Checks whether the cloud didn't answer within the time limit. If so, don't send another request right away, because
 * it would probably take just as long.
 */
export function isSilence(error: unknown): error is CloudError {
  return error instanceof CloudError && error.code === "TIMEOUT";
}

/** Returns null if the cloud doesn't have the record, or doesn't have the feature yet. */
export async function nullIfMissing<T>(answer: Promise<T>): Promise<T | null> {
  try {
    return await answer;
  } catch (error) {
    if (isRefusal(error, 404)) return null;
    throw error;
  }
}
