import { TOKEN_NEEDED } from "../../../common/cloud-token.js";
import type { AppConfig } from "../../../common/records/config.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";
import type { CloudAccess, StoreContext } from "../context.js";
import { lacksToken } from "./platform-cloud-config.js";

export const CLOUD_NOT_CONFIGURED =
  "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury.";

/**
 * Returns the error for a missing team cloud. If only the token is missing, says that instead of asking the user to
 * enable what is already enabled.
 */
export function noCloud(
  config: Pick<AppConfig, "cloud"> | undefined,
  otherwise: string,
  code: RpcErrorCode = "PRECONDITION_FAILED",
): RpcError {
  return config && lacksToken(config)
    ? new RpcError("PRECONDITION_FAILED", TOKEN_NEEDED)
    : new RpcError(code, otherwise);
}

export const brainNotConnected = (config: Pick<AppConfig, "cloud">): RpcError =>
  noCloud(config, "The brain is not connected.", "FORBIDDEN");

/** Returns this machine's team cloud. Throws if there is none. */
export function requireCloud(
  ctx: Pick<StoreContext, "getCloudConfig"> & Partial<Pick<StoreContext, "config">>,
  otherwise = CLOUD_NOT_CONFIGURED,
): CloudAccess {
  const cloud = ctx.getCloudConfig();
  if (!cloud) throw noCloud(ctx.config, otherwise);
  return { workersUrl: withoutTrailingSlashes(cloud.workersUrl), apiToken: cloud.apiToken };
}
