export function hostOf(address: string): string {
  return URL.canParse(address) ? new URL(address).hostname : "";
}

/** The name by which a site is known, with or without its "www.". */
export function siteHost(address: string): string {
  return hostOf(address).replace(/^www\./, "");
}

/** An entry of the settings, as a deploy has noted it. */
export interface DeployedTo {
  wpSiteId: string;
  siteUrl: string;
}

/**
 * Whether two entries are one site. Removed and added again it has another id, and once it has moved from its test address to
 * its own it has another host.
 */
export function isSameSite(one: DeployedTo, other: DeployedTo): boolean {
  const host = siteHost(one.siteUrl);
  return one.wpSiteId === other.wpSiteId || (host !== "" && host === siteHost(other.siteUrl));
}
