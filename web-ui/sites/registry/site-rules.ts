import { SITE_STATUSES } from "../../../common/records/deployed-site.js";
import type { RpcInputs, RpcOutputs } from "../../kit/rpc.js";

export type Site = RpcOutputs["coworker"]["listDeployedSites"][number];
export type SiteEdit = Omit<RpcInputs["dnaGit"]["updateSite"], "id" | "began">;

export interface SiteFilter {
  /** "all" or a status. */
  status: string;
  search: string;
}

/** Returns the sites that match both the status and the search. */
export function filterSites(sites: readonly Site[], { status, search }: SiteFilter): Site[] {
  return searchSites(filterSitesByStatus(sites, status), search);
}

function filterSitesByStatus(sites: readonly Site[], status: string): readonly Site[] {
  return status === "all" ? sites : sites.filter((site) => site.status === status);
}

function searchSites(sites: readonly Site[], search: string): Site[] {
  const wanted = search.trim().toLowerCase();
  return sites.filter(({ name, clientSlug, liveUrl, repo, repoPath }) =>
    [name, clientSlug, liveUrl, repo, repoPath].some((text) => text?.toLowerCase().includes(wanted)),
  );
}

/** Counts the sites of each status, in the order in which the statuses first occur. */
function countSitesByStatus(sites: readonly Site[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { status } of sites) {
    const known = status || "without status";
    counts.set(known, (counts.get(known) ?? 0) + 1);
  }
  return counts;
}

export function statusCountsText(sites: readonly Site[]): string {
  const counts = [...countSitesByStatus(sites)].map(([status, count]) => `${count} ${status}`);
  return counts.join(", ") || "nothing registered";
}

/** Returns the options of the status filter. Once the sites are loaded, each shows its number of sites. */
export function statusChoices(sites: readonly Site[] | undefined): { value: string; label: string }[] {
  const counts = sites && countSitesByStatus(sites);
  const labelOf = (name: string, count: number | undefined) => (counts ? `${name} (${count ?? 0})` : name);
  return [
    { value: "all", label: labelOf("All", sites?.length) },
    ...SITE_STATUSES.map((status) => ({ value: status, label: labelOf(status, counts?.get(status)) })),
  ];
}

export const isWordpress = ({ platform }: Pick<Site, "platform">): boolean => platform === "wordpress";

/** Returns where a site's source is, as a text for the user. */
export function sourceLabel(site: Pick<Site, "platform" | "repo" | "repoPath">): string {
  const { repo, repoPath } = site;
  if (isWordpress(site)) return "WordPress install";
  if (!repo) return repoPath ? `DNA monorepo · ${repoPath}` : "not recorded";
  return repoPath && repoPath !== "." ? `${repo} · ${repoPath}` : repo;
}

export interface TypedSource {
  repo: string;
  repoPath: string;
}

export const sourceOf = ({ repo, repoPath }: Pick<Site, "repo" | "repoPath">): TypedSource => ({
  repo: repo ?? "",
  repoPath: repoPath ?? "",
});
