import { hostOf, normaliseRedirectUrl } from "./normalise-url.js";

interface WrittenRule {
  source: string;
  destination: string;
  /** Whether the rule's conditions name a host. */
  namesHost?: boolean;
}

/**
 * If a host would make at least this many rules lead to themselves, and more than `MIN_SHARE` of all rules, it isn't
 * the site's host.
 */
const MIN_MOVED = 5;
const MIN_SHARE = 0.1;

/**
 * Returns the host that the redirects belong to. Null if it is unknown. Skips a host that would make many rules lead to
 * themselves, because it is the new domain of a site that has moved. A host that only destinations name must be in most
 * of them, otherwise it may belong to a partner.
 */
export function siteHostOf(rules: readonly WrittenRule[], siteUrl?: string): string | null {
  const sources = rules.map(({ source }) => hostOf(source));
  const destinations = rules.map(({ destination }) => hostOf(destination));
  const typed = siteUrl ? hostOf(siteUrl) : null;
  const count = rules.filter(({ destination }) => destination.trim() !== "").length;
  const [first = null] = byFrequency(destinations);
  const isMost = destinations.filter((host) => host === first).length > count / 2;
  const candidates = new Set([typed, ...byFrequency(sources), isMost ? first : null]);
  for (const host of candidates) {
    if (host === null) continue;
    const moved = rules.filter(
      ({ source, destination, namesHost }, index) =>
        !namesHost &&
        destinations[index] === host &&
        sources[index] !== host &&
        normaliseRedirectUrl(source) === normaliseRedirectUrl(destination),
    ).length;
    if (moved < MIN_MOVED || moved <= rules.length * MIN_SHARE) return host;
  }
  return null;
}

function byFrequency(hosts: readonly (string | null)[]): string[] {
  const counts = new Map<string, number>();
  for (const host of hosts) if (host !== null) counts.set(host, (counts.get(host) ?? 0) + 1);
  return [...counts].sort(([, a], [, b]) => b - a).map(([host]) => host);
}
