import type { DeployRun } from "../../../common/deploy/records.js";
import type { FetchResult, LiveNet } from "./guarded-fetch.js";

/** Says which addresses belong to the site of a run. */
export interface SiteScope {
  domain: string;
  /** "https://" and the domain. */
  origin: string;
  /** The main address, to which all others redirect. */
  home: string;
  aliases: readonly string[];
  onSite(url: string): boolean;
}

export function siteScope({ domain, aliases }: Pick<DeployRun, "domain" | "aliases">): SiteScope {
  const { origin, href: home } = new URL(`https://${domain}/`);
  const twin = wwwTwin(domain);
  const hosts = new Set([domain, ...(twin ? [twin] : []), ...aliases].map(plainHost));
  return {
    domain,
    origin,
    home,
    aliases,
    onSite(address) {
      if (!URL.canParse(address)) return false;
      const { protocol, port, hostname } = new URL(address);
      return /^https?:$/.test(protocol) && port === "" && hosts.has(hostname);
    },
  };
}

/** Returns the name as it appears in addresses: in lower case, with non-Latin letters encoded. */
function plainHost(name: string): string {
  return URL.canParse(`https://${name}/`) ? new URL(`https://${name}/`).hostname : name;
}

/**
 * Returns the domain with "www." added or removed. Null for longer names such as "shop.example.com", because visitors
 * don't expect "www." before them.
 */
export function wwwTwin(domain: string): string | null {
  if (/^www\./i.test(domain)) return domain.slice(4);
  return domain.split(".").length === 2 ? `www.${domain}` : null;
}

/**
 * Fetches a page and follows one redirect if it stays on the site. The result's `url` is the requested address, not the
 * redirect's target.
 */
export async function fetchOnSite(
  net: LiveNet,
  scope: SiteScope,
  url: string,
  options?: { body?: boolean },
): Promise<FetchResult> {
  const first = await net.fetch(url, options);
  const isRedirect = first.status >= 300 && first.status < 400;
  if (!isRedirect || first.location === null || !scope.onSite(first.location)) return first;
  return { ...(await net.fetch(first.location, options)), url };
}
