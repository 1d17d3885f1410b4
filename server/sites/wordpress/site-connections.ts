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

/** Some sites are silent for seconds, and the list of them is read after every edit. */
const probes = new LastKnown<Probe>();
const teamSites = new LastKnown<WordpressSiteEntry[]>();

/** After a change of the sites, and when somebody signs out. */
export function forgetSites(): void {
  probes.forget();
  teamSites.forget();
}

/** Whether agents of this machine can work on a site right now. */
export async function wordpressConnection(config: Config, id: string): Promise<WordpressConnection> {
  const cloud = cloudSitesTarget(config);
  const entries = await (cloud ? new SiteRegistryClient(cloud).list() : listLocalSites());
  return connectionOf(entries, id, await readRirorazConfig(), probeWordpressSite);
}

/** Adds to each install of WordPress whether agents can work on it. */
export async function withConnections(
  config: Config,
  sites: Promise<DeployedSite[]>,
): Promise<(DeployedSite & { connection?: WordpressConnection })[]> {
  const reading = readEntries(config);
  const rows = await sites;
  if (!rows.some(isWordpress)) return rows;
  const [entries, profiles] = await Promise.all([reading, readProfiles()]);
  return Promise.all(
    rows.map(async (row) =>
      isWordpress(row)
        ? { ...row, connection: await connectionOf(entries, row.wpSiteId, profiles, lastProbe) }
        : row,
    ),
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

async function readEntries(config: Config): Promise<WordpressSiteEntry[]> {
  try {
    const cloud = cloudSitesTarget(config);
    if (!cloud) return await listLocalSites();
    return await teamSites.get(cloud.workersUrl, () => new SiteRegistryClient(cloud).list());
  } catch (error) {
    const reason = errorMessage(error);
    logWarning("coworker.listDeployedSites", `could not read the site registry: ${reason}`);
    return [];
  }
}

async function readProfiles(): Promise<RirorazConfig> {
  return readRirorazConfig().catch((error: unknown) => {
    logWarning("coworker.listDeployedSites", errorMessage(error));
    return { sites: {} };
  });
}
