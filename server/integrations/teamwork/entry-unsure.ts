import { RpcError } from "../../lib/rpc-error.js";

/** The cause of a failure after which the time may have been logged all the same. */
export const ENTRY_UNSURE = "TIME_ENTRY_UNSURE";

export function isEntryUnsure(error: unknown): boolean {
  return error instanceof RpcError && error.cause?.type === ENTRY_UNSURE;
}
