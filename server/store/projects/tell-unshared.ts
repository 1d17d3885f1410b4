import { RpcError } from "../../lib/rpc-error.js";
import { isRefusal } from "../cloud/cloud-error.js";
import type { StoreContext } from "../context.js";

/** For what the team cloud does with its own projects alone: of the others it only says that they are not found. */
export function tellUnshared(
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
