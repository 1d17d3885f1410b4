export type RpcErrorCode =
  | "BAD_REQUEST"
  | "UNAUTHORIZED"
  | "FORBIDDEN"
  | "NOT_FOUND"
  | "CONFLICT"
  | "PRECONDITION_FAILED"
  | "PAYLOAD_TOO_LARGE"
  | "TIMEOUT"
  /** A service that we depend on failed. */
  | "BAD_GATEWAY"
  | "INTERNAL_SERVER_ERROR";

/** What the page needs beside the sentence, to offer a way on. Always an object of our own making. */
export interface RpcCause {
  type?: string;
  [key: string]: unknown;
}

/**
 * The one error that a procedure throws on purpose: a code, a complete sentence for the user and,
 * where the page has to act, a cause. Anything else that is thrown reaches the page without details.
 */
export class RpcError extends Error {
  override name = "RpcError";
  readonly code: RpcErrorCode;
  override readonly cause?: RpcCause;

  constructor(code: RpcErrorCode, sentence: string, cause?: RpcCause) {
    super(sentence);
    this.code = code;
    this.cause = cause;
  }
}

/** Puts a sentence behind the error's own. */
export function tellMore<Failure extends Error>(error: Failure, sentence: string): Failure {
  error.message = `${error.message.replace(/\.?$/, ".")} ${sentence}`;
  return error;
}
