import type { AppConfig } from "../../../../common/records/config.js";
import {
  activeOrgCloudConfig,
  type CloudSettings,
  platformCloudConfig,
  usableCloud,
} from "../../../store/cloud/platform-cloud-config.js";
import { CapabilityClient } from "./capability-client.js";

/** Returns the team's registry. Null if the team cloud isn't set up. */
export function getCapabilityClient(config: AppConfig): CapabilityClient | null {
  return clientOf(platformCloudConfig(config));
}

/**
 * Returns the registry of the client organization that the user has switched to. Defaults to that of this machine's own
 * organization. Null if there is no team cloud.
 */
export function getOrgCapabilityClient(config: AppConfig): CapabilityClient | null {
  return clientOf(activeOrgCloudConfig(config));
}

function clientOf(settings: CloudSettings | null): CapabilityClient | null {
  const cloud = usableCloud(settings);
  return cloud && new CapabilityClient(cloud.workersUrl, cloud.apiToken);
}
