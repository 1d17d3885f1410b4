import { withoutTrailingSlashes } from "./without-end.js";

export function hostOf(address: string): string {
  return URL.canParse(address) ? new URL(address).hostname : "";
}

/** The name by which a site is known, with or without its "www.". */
export function siteHost(address: string): string {
  return hostOf(address).replace(/^www\./, "");
}

/** Where a site lies. Several may share a host, in folders or at ports of their own; empty for no address. */
export function siteAddress(address: string): string {
  if (!URL.canParse(address)) return "";
  const { host, pathname } = new URL(address);
  return withoutTrailingSlashes(host.replace(/^www\./, "") + pathname);
}

/** An entry of the settings, as a deploy has noted it. */
export interface DeployedTo {
  wpSiteId: string;
  siteUrl: string;
}

/**
 * Whether two entries are one site. Removed and added again it has another id, and once it has moved from its test address to
 * its own it has another address.
 */
export function isSameSite(one: DeployedTo, other: DeployedTo): boolean {
  const address = siteAddress(one.siteUrl);
  return one.wpSiteId === other.wpSiteId || (address !== "" && address === siteAddress(other.siteUrl));
}
