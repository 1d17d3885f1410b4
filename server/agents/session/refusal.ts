import { errorMessage } from "../../lib/log.js";
import { type RpcCause, RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";
import { CloudError } from "../../store/cloud/cloud-error.js";

interface Details {
  code?: RpcErrorCode;
  /** In a few words, for the list of cards that "Start all" left. */
  reason?: string;
  /** What the page asks its user, who may answer and send the same wish again. */
  cause?: RpcCause;
}

/**
 * Why an agent doesn't come to a card. Whoever has a say throws it, and it is told to whoever has asked: a person reads the
 * sentence, or the question that comes with its cause; "Start all" lists the reason among the skipped cards; an agent
 * gets the sentence as its answer; after a restart the session is paused and says it.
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

/** Somebody has said no, as opposed to nobody being able to say anything now. */
export function isRefusal(error: unknown): error is RpcError {
  if (!(error instanceof RpcError) || error.code === "INTERNAL_SERVER_ERROR") return false;
  return !(error instanceof CloudError) || error.trouble === "refused";
}
