/** A request on a live site has this text and the site's id in the field for the design card's id. */
const LIVE_SITE = "site:";

export function isLiveSiteRequest(designCardId: string): boolean {
  return designCardId.startsWith(LIVE_SITE);
}

/** Returns the live site's id. Null for a request on a design. */
export function liveSiteIdOf(designCardId: string): string | null {
  return isLiveSiteRequest(designCardId) ? designCardId.slice(LIVE_SITE.length) : null;
}
