import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CloudAccess, StoreContext } from "../context.js";

export const CLOUD_NOT_CONFIGURED =
  "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury.";

/** This machine's team cloud, for what can't be done without. */
export function requireCloud(
  ctx: Pick<StoreContext, "getCloudConfig">,
  otherwise = CLOUD_NOT_CONFIGURED,
): CloudAccess {
  const cloud = ctx.getCloudConfig();
  if (!cloud) throw new RpcError("PRECONDITION_FAILED", otherwise);
  return { workersUrl: withoutTrailingSlashes(cloud.workersUrl), apiToken: cloud.apiToken };
}
