import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";

/** Runs a task, and turns its error into a BAD_REQUEST with the same message. Without a message, uses `otherwise`. */
export async function asBadRequest<T>(otherwise: string, task: () => Promise<T>): Promise<T> {
  try {
    return await task();
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    // The page reacts to the cause, so keep it.
    if (error instanceof RpcError && error.cause) throw error;
    throw new RpcError("BAD_REQUEST", (error instanceof Error && errorMessage(error)) || otherwise);
  }
}
