import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";

/** Tells what a store or git refuses as a fault of the request, in its own words. */
export async function asBadRequest<T>(otherwise: string, task: () => Promise<T>): Promise<T> {
  try {
    return await task();
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    // The page acts on a cause.
    if (error instanceof RpcError && error.cause) throw error;
    throw new RpcError("BAD_REQUEST", (error instanceof Error && errorMessage(error)) || otherwise);
  }
}
