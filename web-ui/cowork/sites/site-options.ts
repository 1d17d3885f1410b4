import type { RpcOutputs } from "../../kit/rpc.js";
import type { SelectOption } from "../../kit/select-options.js";

export type Site = RpcOutputs["coworker"]["listDeployedSites"][number];

export const isWordpress = ({ platform }: Site): boolean => platform === "wordpress";

/**
 * Whether agents on this machine can reach the site. Only WordPress sites need a connection. All others are built from
 * a repository.
 */
export const isSiteAvailable = (site: Site): boolean =>
  !isWordpress(site) || site.connection?.state === "connected";

/** Returns what to do about a site that can't be reached. Empty for other sites. */
export function connectionNote({ connection }: Site): string {
  if (!connection || connection.state === "connected") return "";
  const { state, remedy = "", reason } = connection;
  return state === "unreachable" && reason ? `${remedy} (${reason})` : remedy;
}

/** Returns the sites that can be updated. */
export const deployedSites = (sites: readonly Site[]): Site[] =>
  sites.filter(({ status }) => status === "deployed");

export function siteOption(site: Site): SelectOption {
  const { id, name, clientSlug } = site;
  if (isSiteAvailable(site)) return { value: id, label: name, secondary: clientSlug ?? "" };
  const secondary = [clientSlug, connectionNote(site)].filter(Boolean).join(" · ");
  return { value: id, label: `${name} — unavailable`, secondary };
}

/** Returns why the chosen site can't be updated from here. Null if it can. */
export function updateObstacle(site: Site): string | null {
  if (!isSiteAvailable(site))
    return `${site.name} can't be reached from this machine. ${connectionNote(site)}`.trimEnd();
  if (isWordpress(site))
    return `${site.name} is a WordPress site. Updating one from here isn't available yet — it goes through riroraz against the live install, not a build from git.`;
  return null;
}
