import { RpcError } from "../../lib/rpc-error.js";
import { isRefusal } from "../cloud/cloud-error.js";
import type { StoreContext } from "../context.js";

/**
 * Returns an error handler for requests that only work for projects in the team cloud. For all others, the cloud would
 * only say "not found".
 */
export function explainUnshared(
  { registry }: Pick<StoreContext, "registry">,
  slug: string,
): (error: unknown) => Promise<never> {
  return async (error) => {
    if (isRefusal(error, 404) && !(await registry.get(slug))?.cloudSynced) {
      throw new RpcError(
        "PRECONDITION_FAILED",
        "Sync this project to Voxbury first. The team does not have it yet.",
      );
    }
    throw error;
  };
}
