/*
 * Sends each read or change of the WordPress sites to the team cloud or to this machine's own
 * list, chosen from the config on every call. After a save, the complete list is also written into
 * riroraz's file. The store comes first and decides whether a save succeeded; a failed sync is
 * only logged and reported. Functions on the server get entries with passwords, while the page
 * gets them without.
 */
import { randomUUID } from "node:crypto";
import type { AppConfig } from "../../../common/records/config.js";
import type {
  ListedWordpressSite,
  WordpressSiteEntry,
  WordpressSiteInput,
} from "../../../common/records/wordpress-site.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { makeOnce } from "../../store/cloud/make-once.js";
import type { CloudAccess } from "../../store/context.js";
import { listLocalSites, removeLocalSite, upsertLocalSite } from "./local-sites.js";
import { mergeSite } from "./merge-site.js";
import { type RirorazSiteStatus, rirorazSyncStatus } from "./riroraz.js";
import { changeRirorazConfig, readRirorazConfig, rirorazConfigPath } from "./riroraz-file.js";
import { forgetSites } from "./site-connections.js";
import { SiteRegistryClient } from "./site-registry-client.js";
import { cloudSitesTarget } from "./sites-target.js";

type Config = Pick<AppConfig, "cloud">;

/** Returns the sites with their passwords, which must not leave the server. */
export async function listWordpressSites(config: Config): Promise<WordpressSiteEntry[]> {
  const cloud = cloudSitesTarget(config);
  return cloud ? new SiteRegistryClient(cloud).list() : listLocalSites();
}

export async function findWordpressSite(config: Config, id: string): Promise<WordpressSiteEntry | null> {
  return (await listWordpressSites(config)).find((entry) => entry.id === id) ?? null;
}

/**
 * Removes the two passwords by name and passes on everything else, so a new secret field must be
 * added here as well.
 */
export async function listForPage(config: Config): Promise<ListedWordpressSite[]> {
  return (await listWordpressSites(config)).map(({ password: _, wpAppPassword: __, ...listed }) => listed);
}

/**
 * Saves a site, even if riroraz can't be updated. If `began` has the values with which the user started editing, only
 * the user's changes are saved.
 */
export async function saveWordpressSite(
  config: Config,
  input: WordpressSiteInput,
  began?: object,
): Promise<{ id: string; rirorazSynced: boolean }> {
  // An empty id counts as none, so such a site is treated as new.
  const entry = { ...input, id: input.id || randomUUID() };
  const cloud = cloudSitesTarget(config);
  // The id can differ from the random one, if the team already has this site.
  if (cloud && !input.id) entry.id = await addSharedSite(cloud, entry);
  else if (cloud) {
    const client = new SiteRegistryClient(cloud);
    // Merging needs the team's current entry, so the list is fetched first. The local store is
    // handed `began` instead.
    await client.upsert(began ? await mergeSite(await client.list(), entry, began) : entry);
  } else await upsertLocalSite(entry, undefined, began);
  // Comes before the sync, so that it also happens if the sync fails.
  forgetSites();
  try {
    await syncRiroraz(config);
    return { id: entry.id, rirorazSynced: true };
  } catch (error) {
    const reason = errorMessage(error);
    logWarning("sites.upsert", `saved ${entry.name} but could not write the riroraz config: ${reason}`);
    return { id: entry.id, rirorazSynced: false };
  }
}

function addSharedSite(cloud: CloudAccess, entry: WordpressSiteEntry): Promise<string> {
  const client = new SiteRegistryClient(cloud);
  const { name, siteUrl } = entry;
  const save = async (id: string) => {
    await client.upsert({ ...entry, id });
    return id;
  };
  return makeOnce(cloud, {
    dedupeKey: ["wordpress site", name, siteUrl],
    make: () => save(entry.id),
    // If the team has a site with this name and address, the input is saved under that site's id.
    // With "b" as the new id and "a" in the list, "a" is updated and returned, and no second entry
    // appears.
    async find() {
      const made = (await client.list()).find((site) => site.name === name && site.siteUrl === siteUrl);
      return made ? save(made.id) : null;
    },
  });
}

/**
 * Leaves riroraz's file as it is; a removed site's profile can only change with a later sync.
 */
export async function removeWordpressSite(config: Config, id: string): Promise<{ ok: true }> {
  const cloud = cloudSitesTarget(config);
  await (cloud ? new SiteRegistryClient(cloud).remove(id) : removeLocalSite(id));
  forgetSites();
  return { ok: true };
}

/** Writes all sites into riroraz's file. */
export async function syncRiroraz(
  config: Config,
): Promise<{ configPath: string; written: number; ok: true }> {
  // The list is read first, so if that fails, the file isn't touched.
  const written = await changeRirorazConfig(await listWordpressSites(config));
  return { configPath: rirorazConfigPath(), written, ok: true };
}

export interface RirorazStatus {
  configPath: string;
  sites: RirorazSiteStatus[];
  anyOutOfSync: boolean;
}

export async function rirorazStatus(config: Config): Promise<RirorazStatus> {
  const [entries, profiles] = await Promise.all([listWordpressSites(config), readRirorazConfig()]);
  const sites = rirorazSyncStatus(entries, profiles);
  // Sites that can't have a profile don't count, since no sync could change that.
  const anyOutOfSync = sites.some(({ eligible, inSync }) => eligible && !inSync);
  return { configPath: rirorazConfigPath(), sites, anyOutOfSync };
}
