import type { AppConfig } from "../../../common/records/config.js";
import { mayCarryToken } from "../../../common/token-address.js";
import { logWarning } from "../../lib/log.js";
import { platformCloudConfig, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";

/**
 * Returns the team cloud if it has the list of WordPress sites. Otherwise null: this machine then has its own list,
 * because there is no team cloud, or because it would get the passwords unencrypted.
 */
export function cloudSitesTarget(config: Pick<AppConfig, "cloud">): CloudAccess | null {
  const cloud = usableCloud(platformCloudConfig(config));
  if (!cloud || mayCarryToken(cloud.workersUrl)) return cloud;
  logWarning(
    "sites",
    `cloud sync disabled: workersUrl is not https (${cloud.workersUrl}); using the local store so site passwords aren't sent over cleartext.`,
  );
  return null;
}
