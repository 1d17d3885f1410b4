import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";

/** Turns an error of a store or of git into one about the request, with the same message. */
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
