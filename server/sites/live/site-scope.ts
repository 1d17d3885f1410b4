import type { DeployRun } from "../../../common/deploy/records.js";
import type { FetchResult, LiveNet } from "./guarded-fetch.js";

/** Which addresses count as a run's own site. */
export interface SiteScope {
  domain: string;
  /** "https://" and the domain. */
  origin: string;
  /** The address that all others lead to. */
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

/** As addresses have it: in lower case, and other letters than Latin ones in their own code. */
function plainHost(name: string): string {
  return URL.canParse(`https://${name}/`) ? new URL(`https://${name}/`).hostname : name;
}

/** The same site's other name, where people expect one. */
export function wwwTwin(domain: string): string | null {
  if (/^www\./i.test(domain)) return domain.slice(4);
  return domain.split(".").length === 2 ? `www.${domain}` : null;
}

/** Follows one redirect, and only within the site. The result is told under the address that was asked for. */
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
