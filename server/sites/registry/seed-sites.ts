import { join } from "node:path";
import type { DeployedSite, SiteChanges } from "../../../common/records/deployed-site.js";
import { entryExists } from "../../lib/file-there.js";
import { designPathsOf } from "../repo/repo-designs.js";

/** A design in the shared repository that can become a website. */
export interface MonorepoSite {
  clientSlug: string;
  designSlug: string;
  repoPath: string;
  name: string;
}

export async function discoverMonorepoSites(repo: string): Promise<MonorepoSite[]> {
  const sites: MonorepoSite[] = [];
  for (const repoPath of await designPathsOf(repo)) {
    if (!(await entryExists(join(repo, repoPath, "output")))) continue;
    const [, clientSlug = "", designSlug = ""] = repoPath.split("/");
    const name = designSlug.replace(/-[0-9a-f]{5}$/, "").replaceAll("-", " ");
    sites.push({ clientSlug, designSlug, repoPath, name });
  }
  return sites;
}

/**
 * Adds the designs that the list of sites lacks. Stops at the first one that is refused. With `dryRun`, only counts
 * them.
 */
export async function backfillDeployedSites({
  repoDir,
  existing,
  dryRun,
  create,
}: {
  repoDir: string;
  existing: readonly DeployedSite[];
  dryRun: boolean;
  create(site: MonorepoSite): Promise<void>;
}): Promise<{ created: number; skipped: number }> {
  const known = new Set(existing.map(({ repoPath }) => repoPath));
  const all = await discoverMonorepoSites(repoDir);
  const missing = all.filter(({ repoPath }) => !known.has(repoPath));
  for (const site of dryRun ? [] : missing) await create(site);
  return { created: missing.length, skipped: all.length - missing.length };
}

interface WordpressLink {
  name: string;
  clientSlug: string;
  wpSiteId: string;
  liveUrl?: string | undefined;
}

/** Returns a WordPress site's row for the list of sites. */
export function wordpressRow({ name, clientSlug, wpSiteId, liveUrl }: WordpressLink) {
  const address = liveUrl?.trim();
  return {
    name,
    clientSlug,
    platform: "wordpress",
    wpSiteId,
    status: address ? "deployed" : "candidate",
    ...(address && { liveUrl: address }),
  } satisfies SiteChanges;
}

export function findWordpressRow(rows: readonly DeployedSite[], wpSiteId: string): DeployedSite | undefined {
  return rows.find((row) => row.platform === "wordpress" && row.wpSiteId === wpSiteId);
}
