import { TOKEN_NEEDED } from "../../../common/cloud-token.js";
import type { AppConfig } from "../../../common/records/config.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CloudAccess, StoreContext } from "../context.js";
import { lacksToken } from "./platform-cloud-config.js";

export const CLOUD_NOT_CONFIGURED =
  "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury.";

export function brainNotConnected(config: Pick<AppConfig, "cloud">): RpcError {
  return lacksToken(config)
    ? new RpcError("PRECONDITION_FAILED", TOKEN_NEEDED)
    : new RpcError("FORBIDDEN", "The brain is not connected.");
}

/** This machine's team cloud, for what can't be done without. */
export function requireCloud(
  ctx: Pick<StoreContext, "getCloudConfig"> & Partial<Pick<StoreContext, "config">>,
  otherwise = CLOUD_NOT_CONFIGURED,
): CloudAccess {
  const cloud = ctx.getCloudConfig();
  if (!cloud) {
    // To enable what is enabled leads nowhere.
    throw new RpcError(
      "PRECONDITION_FAILED",
      ctx.config && lacksToken(ctx.config) ? TOKEN_NEEDED : otherwise,
    );
  }
  return { workersUrl: withoutTrailingSlashes(cloud.workersUrl), apiToken: cloud.apiToken };
}
