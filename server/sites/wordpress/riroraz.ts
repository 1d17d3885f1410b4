import { ownValue } from "../../../common/json.js";
import type { WordpressSiteEntry } from "../../../common/records/wordpress-site.js";
import { hostOf } from "../../../common/site-host.js";

/** How riroraz, the agents' tool for WordPress, reaches a site. Its file may have more fields. */
export interface RirorazProfile {
  host: string;
  username: string;
  app_password: string;
  mode: "full" | "readonly";
}

export interface RirorazConfig {
  sites: Record<string, RirorazProfile>;
}

/** Whether riroraz knows a site. */
export interface RirorazSiteStatus {
  id: string;
  name: string;
  /** Whether the site has the address and the login that riroraz needs. */
  eligible: boolean;
  inSync: boolean;
}

type Entry = Pick<WordpressSiteEntry, "name" | "siteUrl" | "wpUsername" | "wpAppPassword" | "wpMode">;

/** Returns the name under which riroraz has a site. Different sites may get the same name, and some an empty one. */
export function rirorazProfileSlug(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
}

/** Null if the site lacks an address or a login. */
export function rirorazProfile({ siteUrl, wpUsername, wpAppPassword, wpMode }: Entry): RirorazProfile | null {
  const host = hostOf(siteUrl);
  const username = wpUsername?.trim();
  const app_password = wpAppPassword?.trim();
  if (!host || !username || !app_password) return null;
  return { host, username, app_password, mode: wpMode === "full" ? "full" : "readonly" };
}

/**
 * Adds sites to what riroraz knows, or removes them if they lack an address or a login. Keeps its other profiles. If
 * several sites share a profile's name, the profile stays with the site that it leads to, because an agent may be
 * working there and would otherwise continue on the other site.
 */
export function buildRirorazConfig(entries: readonly Entry[], current: RirorazConfig): RirorazConfig {
  const sites = new Map(Object.entries(current.sites));
  const targets = new Set(entries.map(profileTarget));
  for (const entry of entries) {
    const slug = rirorazProfileSlug(entry.name);
    const known = ownValue(current.sites, slug)?.host;
    if (known && known !== hostOf(entry.siteUrl) && targets.has(`${slug} ${known}`)) continue;
    const profile = rirorazProfile(entry);
    if (!profile) sites.delete(slug);
    else if (slug) sites.set(slug, { ...sites.get(slug), ...profile });
  }
  return { sites: Object.fromEntries(sites) };
}

const profileTarget = ({ name, siteUrl }: Entry) => `${rirorazProfileSlug(name)} ${hostOf(siteUrl)}`;

export function rirorazSyncStatus(
  entries: readonly (Entry & { id: string })[],
  { sites }: RirorazConfig,
): RirorazSiteStatus[] {
  return entries.map((entry) => {
    const known = ownValue(sites, rirorazProfileSlug(entry.name));
    const profile = rirorazProfile(entry);
    const isSame =
      profile &&
      known?.host === profile.host &&
      known.username === profile.username &&
      known.app_password === profile.app_password;
    const { id, name } = entry;
    return { id, name, eligible: profile !== null, inSync: profile ? isSame === true : !known };
  });
}

/** Explains why riroraz could lead an agent to another site than this one; null if it can't. */
export function profileRefusal(site: Entry, entries: readonly Entry[]): string | null {
  const slug = rirorazProfileSlug(site.name);
  if (!slug)
    return `"${site.name}" (${site.siteUrl}) gives no riroraz profile name. Give the site a name with letters or digits.`;
  const other = entries.find(
    ({ name, siteUrl }) => rirorazProfileSlug(name) === slug && hostOf(siteUrl) !== hostOf(site.siteUrl),
  );
  if (!other) return null;
  return `"${site.name}" (${hostOf(site.siteUrl)}) and "${other.name}" (${hostOf(other.siteUrl)}) share the riroraz profile "${slug}", so the deploy could reach the wrong site. Rename one of them in Settings → Connections → WordPress.`;
}
