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

/** What the page needs besides the sentence to offer a solution. Always an object that we created ourselves. */
export interface RpcCause {
  type?: string;
  [key: string]: unknown;
}

/**
 * The only error that a procedure throws on purpose. It has a code, a complete sentence for the user and, if the page
 * has to act, a cause. The causes of other errors don't reach the page.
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

/** Adds a sentence to an error's message. */
export function appendSentence<Failure extends Error>(error: Failure, sentence: string): Failure {
  error.message = `${error.message.replace(/\.?$/, ".")} ${sentence}`;
  return error;
}
