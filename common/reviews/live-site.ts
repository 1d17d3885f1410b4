/** Requests on a live site name it where others name the card of a design. */
const LIVE_SITE = "site:";

export function isLiveSiteRequest(designCardId: string): boolean {
  return designCardId.startsWith(LIVE_SITE);
}

/** Null for a request on a design. */
export function liveSiteIdOf(designCardId: string): string | null {
  return isLiveSiteRequest(designCardId) ? designCardId.slice(LIVE_SITE.length) : null;
}
