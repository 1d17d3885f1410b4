import { withoutTrailingSlashes } from "./without-end.js";

export function hostOf(address: string): string {
  return URL.canParse(address) ? new URL(address).hostname : "";
}

/** The host name of a site, without "www.". */
export function siteHost(address: string): string {
  return hostOf(address).replace(/^www\./, "");
}

/**
 * The address of a site, without its scheme and "www.". Includes port and path, because several sites may share a host.
 * Empty if the address is invalid.
 */
export function siteAddress(address: string): string {
  if (!URL.canParse(address)) return "";
  const { host, pathname } = new URL(address);
  return withoutTrailingSlashes(host.replace(/^www\./, "") + pathname);
}

/** A site from the settings, as a deploy recorded it. */
export interface DeployedTo {
  wpSiteId: string;
  siteUrl: string;
}

/**
 * Whether two entries are the same site. The same id or the same address is enough, because the id changes if the site
 * is removed and added again, and the address changes when the site moves from its test address.
 */
export function isSameSite(one: DeployedTo, other: DeployedTo): boolean {
  const address = siteAddress(one.siteUrl);
  return one.wpSiteId === other.wpSiteId || (address !== "" && address === siteAddress(other.siteUrl));
}
