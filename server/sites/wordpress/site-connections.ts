import { createHash } from "node:crypto";
import type { AppConfig } from "../../../common/records/config.js";
import type { DeployedSite } from "../../../common/records/deployed-site.js";
import type { WordpressConnection, WordpressSiteEntry } from "../../../common/records/wordpress-site.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { type Probe, probeWordpressSite, wordpressConnectionState } from "./connection.js";
import { LastKnown } from "./last-known.js";
import { listLocalSites } from "./local-sites.js";
import { type RirorazConfig, rirorazSyncStatus } from "./riroraz.js";
import { readRirorazConfig } from "./riroraz-file.js";
import { SiteRegistryClient } from "./site-registry-client.js";
import { cloudSitesTarget } from "./sites-target.js";

type Config = Pick<AppConfig, "cloud">;

/**
 * Keeps the last answers, because some sites take seconds to answer, and the list of sites is read after every edit.
 */
const probes = new LastKnown<Probe>();
const teamSites = new LastKnown<WordpressSiteEntry[]>();

/** Call this when the sites have changed, or when the user signs out. */
export function forgetSites(): void {
  probes.forget();
  teamSites.forget();
}

/** Returns whether agents on this machine can work on a site right now. */
export async function wordpressConnection(config: Config, id: string): Promise<WordpressConnection> {
  const cloud = cloudSitesTarget(config);
  const entries = await (cloud ? new SiteRegistryClient(cloud).list() : listLocalSites());
  return connectionOf(entries, id, await readRirorazConfig(), probeWordpressSite);
}

/** Adds to each WordPress site whether agents can work on it. */
export async function withConnections(
  config: Config,
  sites: Promise<DeployedSite[]>,
): Promise<(DeployedSite & { connection?: WordpressConnection })[]> {
  const reading = readFacts(config);
  const rows = await sites;
  if (!rows.some(isWordpress)) return rows;
  const facts = await reading;
  const connect = ({ wpSiteId }: DeployedSite) =>
    "unread" in facts ? facts.unread : connectionOf(facts.entries, wpSiteId, facts.profiles, lastProbe);
  return Promise.all(
    rows.map(async (row) => (isWordpress(row) ? { ...row, connection: await connect(row) } : row)),
  );
}

const isWordpress = ({ platform }: DeployedSite) => platform === "wordpress";

async function connectionOf(
  entries: readonly WordpressSiteEntry[],
  id: string | null | undefined,
  profiles: RirorazConfig,
  probe: (entry: WordpressSiteEntry) => Promise<Probe>,
): Promise<WordpressConnection> {
  const registryEntry = entries.find((entry) => entry.id === id) ?? null;
  const [status] = registryEntry ? rirorazSyncStatus([registryEntry], profiles) : [];
  const { eligible, inSync } = status ?? { eligible: false, inSync: false };
  const canTell = registryEntry && eligible && inSync;
  const result = canTell ? await probe(registryEntry) : null;
  return wordpressConnectionState({ registryEntry, eligible, inSync, probe: result });
}

function lastProbe(entry: WordpressSiteEntry): Promise<Probe> {
  const login = JSON.stringify([entry.siteUrl, entry.wpUsername, entry.wpAppPassword]);
  return probes.get(createHash("sha256").update(login).digest("hex"), () => probeWordpressSite(entry));
}

/**
 * Reads the WordPress sites and riroraz's profiles, which decide whether agents can work on a site. If one of them
 * can't be read, returns only that problem, because the page would otherwise ask the user to add the site again.
 */
async function readFacts(
  config: Config,
): Promise<{ entries: WordpressSiteEntry[]; profiles: RirorazConfig } | { unread: WordpressConnection }> {
  try {
    const [entries, profiles] = await Promise.all([readEntries(config), readRirorazConfig()]);
    return { entries, profiles };
  } catch (error) {
    const reason = errorMessage(error);
    logWarning("coworker.listDeployedSites", `could not tell which sites are connected: ${reason}`);
    const remedy = "Its connection could not be checked. Try again in a moment.";
    return { unread: { state: "unreachable", remedy, reason } };
  }
}

async function readEntries(config: Config): Promise<WordpressSiteEntry[]> {
  const cloud = cloudSitesTarget(config);
  if (!cloud) return listLocalSites();
  return teamSites.get(cloud.workersUrl, () => new SiteRegistryClient(cloud).list());
}
