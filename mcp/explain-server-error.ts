import { ServerRpcError } from "../server/lib/loopback-rpc.js";

interface Silence {
  /** Added to the error if the server was never reached. In that case, nothing has happened. */
  isAway: string;
  /** Added to the error if the connection broke during the call. In that case, we don't know what has happened. */
  whenInterrupted?: string;
}

/** Explains why the local server returned no result, for an agent that has to decide whether to try again. */
export function explainServerError(error: unknown, { isAway, whenInterrupted }: Silence): string {
  if (!(error instanceof ServerRpcError)) return error instanceof Error ? error.message : String(error);
  if (error.status !== null) return error.message || `Plenara answered ${error.status}`;
  const more = error.wasReached ? whenInterrupted : isAway;
  return more ? `${error.message}. ${more}` : error.message;
}
