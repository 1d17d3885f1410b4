import { ServerRpcError } from "../server/lib/loopback-rpc.js";

interface Silence {
  /** For a server that was never reached: nothing has happened. */
  isAway: string;
  /** For one that was cut off at work: nobody knows what has. */
  whenCutOff?: string;
}

/** Why the local server gave no result, for an agent that has to decide whether to ask again. */
export function serverSentence(error: unknown, { isAway, whenCutOff }: Silence): string {
  if (!(error instanceof ServerRpcError)) return error instanceof Error ? error.message : String(error);
  if (error.status !== null) return error.message || `Plenara answered ${error.status}`;
  const more = error.wasReached ? whenCutOff : isAway;
  return more ? `${error.message}. ${more}` : error.message;
}
