import type { DeployedSite } from "../../../common/records/deployed-site.js";

/**
 * Returns the live site with this host name. Ignores sites for which the list has no source. Null if none or more than
 * one is left.
 */
export function deployedSiteForHost(sites: readonly DeployedSite[], host: string): DeployedSite | null {
  const wanted = plainHost(host);
  const found = sites.filter(
    ({ status, repoPath, liveUrl }) =>
      status === "deployed" &&
      repoPath?.trim() &&
      liveUrl &&
      URL.canParse(liveUrl) &&
      plainHost(new URL(liveUrl).hostname) === wanted,
  );
  return found.length === 1 ? (found[0] ?? null) : null;
}

const plainHost = (host: string) =>
  host
    .trim()
    .toLowerCase()
    .replace(/^www\./, "");
