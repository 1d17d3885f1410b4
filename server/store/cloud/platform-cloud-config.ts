import type { AppConfig } from "../../../common/records/config.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import type { CloudAccess } from "../context.js";
import { getBrainToken, getOrgBrainToken } from "../tokens/minted-tokens.js";

/** The team cloud's settings from the configuration and the token store. The address and the token may be empty. */
export interface CloudSettings extends CloudAccess {
  enabled: boolean;
  mcpTransport: "http" | "stdio";
  machineId?: string;
  deviceId?: string;
}

type CloudConfig = Pick<AppConfig, "cloud">;
type OrganizationConfig = Pick<
  AppConfig,
  "cloud" | "activeOrganization" | "clientOrganizations" | "orgPagesUrl"
>;

/** Returns the settings of this machine's cloud, even if it is switched off. Null if the configuration has none. */
export function cloudConfigOf({ cloud }: CloudConfig): CloudSettings | null {
  if (!cloud) return null;
  return {
    enabled: cloud.enabled === true,
    workersUrl: cloud.workersUrl ?? "",
    apiToken: getBrainToken(),
    mcpTransport: cloud.mcpTransport ?? "http",
    machineId: cloud.machineId,
    deviceId: cloud.deviceId,
  };
}

/** Like `cloudConfigOf`, but null if the cloud isn't the team platform. */
export function platformCloudConfig(config: CloudConfig): CloudSettings | null {
  return config.cloud?.isPlatform === false ? null : cloudConfigOf(config);
}

/**
 * Returns the cloud of the client organization that the user switched to, otherwise this machine's own. Null if the
 * configuration has none.
 */
export function activeOrgCloudConfig(config: OrganizationConfig): CloudSettings | null {
  const organization = activeOrganization(config);
  if (!organization) return cloudConfigOf(config);
  return {
    enabled: true,
    workersUrl: organization.workersUrl,
    apiToken: getOrgBrainToken(organization.id),
    mcpTransport: organization.mcpTransport ?? "http",
  };
}

/** Returns address and token if the settings are switched on and complete. Otherwise null, and nothing may be sent. */
export function usableCloud(settings: CloudSettings | null): CloudAccess | null {
  const workersUrl = settings?.workersUrl.trim();
  const apiToken = settings?.apiToken.trim();
  return settings?.enabled && workersUrl && apiToken ? { workersUrl, apiToken } : null;
}

/** Checks whether the team cloud can't be used only because its token is missing. */
export function lacksToken(config: CloudConfig): boolean {
  const settings = platformCloudConfig(config);
  return Boolean(settings?.enabled && settings.workersUrl.trim() && !settings.apiToken.trim());
}

/** Returns the address of the organization's own pages. Null if it has none. */
export function orgPagesUrl(config: OrganizationConfig): string | null {
  const organization = activeOrganization(config);
  if (organization) return organization.pagesUrl || pagesBelow(organization.workersUrl);
  if (config.orgPagesUrl) return config.orgPagesUrl;
  if (config.cloud?.isPlatform === false && config.cloud.workersUrl)
    return pagesBelow(config.cloud.workersUrl);
  return null;
}

function pagesBelow(workersUrl: string): string {
  return `${withoutTrailingSlashes(workersUrl)}/pages`;
}

function activeOrganization({ activeOrganization: id, clientOrganizations }: OrganizationConfig) {
  if (!id || !clientOrganizations || !Object.hasOwn(clientOrganizations, id)) return null;
  const organization = clientOrganizations[id];
  return organization ? { ...organization, id } : null;
}
