import { errorMessage } from "../../lib/log.js";
import { type RpcCause, RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";
import { CloudError } from "../../store/cloud/cloud-error.js";

interface Details {
  code?: RpcErrorCode;
  /** A short reason for the list of cards that "Start all" has skipped. */
  reason?: string;
  /** A question for the user, who can answer it on the page and then send the same request again. */
  cause?: RpcCause;
}

/**
 * Thrown by a check that finds a reason why no agent can work on a card. The user or agent that requested the start
 * gets the sentence. If there is a `cause`, the page asks the user that question instead. "Start all" lists the
 * `reason`. After a restart, the session is paused and shows the sentence.
 */
export class Refusal extends RpcError {
  readonly reason: string;

  constructor(sentence: string, { code = "PRECONDITION_FAILED", reason = sentence, cause }: Details = {}) {
    super(code, sentence, cause);
    this.reason = reason;
  }
}

export function reasonOf(error: unknown): string {
  return error instanceof Refusal ? error.reason : errorMessage(error);
}

/** Checks whether an error is a refusal, and not a failure, such as a service that didn't answer. */
export function isRefusal(error: unknown): error is RpcError {
  if (!(error instanceof RpcError) || error.code === "INTERNAL_SERVER_ERROR") return false;
  return !(error instanceof CloudError) || error.trouble === "refused";
}
