import type { AppConfig } from "../../../../common/records/config.js";
import {
  activeOrgCloudConfig,
  type CloudSettings,
  platformCloudConfig,
  usableCloud,
} from "../../../store/cloud/platform-cloud-config.js";
import { CapabilityClient } from "./capability-client.js";

/** The team's registry; null while the team cloud is not set up. */
export function getCapabilityClient(config: AppConfig): CapabilityClient | null {
  return clientOf(platformCloudConfig(config));
}

/** The registry of the client organization that the user switched to, else the machine's own. */
export function getOrgCapabilityClient(config: AppConfig): CapabilityClient | null {
  return clientOf(activeOrgCloudConfig(config));
}

function clientOf(settings: CloudSettings | null): CapabilityClient | null {
  const cloud = usableCloud(settings);
  return cloud && new CapabilityClient(cloud.workersUrl, cloud.apiToken);
}
