import { hostOf, normaliseRedirectUrl } from "./normalise-url.js";

interface WrittenRule {
  source: string;
  destination: string;
  /** Its conditions say for which host it is. */
  namesHost?: boolean;
}

/** So many rules that lead to themselves are no mistake. */
const LEAST_MOVED = 5;
const LEAST_SHARE = 0.1;

/**
 * The host whose redirects these are. People also type the domain that a site has moved to, and files name that one
 * most: where a host would make rules lead to themselves in numbers, it is another site. And where only destinations
 * name a host, it has to be in most of them: beside paths it may be a partner's.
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
    if (moved < LEAST_MOVED || moved <= rules.length * LEAST_SHARE) return host;
  }
  return null;
}

function byFrequency(hosts: readonly (string | null)[]): string[] {
  const counts = new Map<string, number>();
  for (const host of hosts) if (host !== null) counts.set(host, (counts.get(host) ?? 0) + 1);
  return [...counts].sort(([, a], [, b]) => b - a).map(([host]) => host);
}
