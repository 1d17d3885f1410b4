import type { DeployCheck } from "../../../../common/deploy/records.js";
import type { AppConfig } from "../../../../common/records/config.js";
import { listSites, runSiteOf } from "../find-site.js";
import type { RunSite } from "../machine-step.js";
import { pagesSource } from "../source.js";
import { type AccessOperations, deployCheckDeps } from "./operations.js";
import { deployPreflight } from "./preflight.js";

/** Limited, because each check starts processes that ask GitHub. */
const MAX_PARALLEL_CHECKS = 8;

/**
 * The checks that are running or waiting. Requests share them, because the page sends a new request for many of the
 * same sites whenever its list changes, for example after a search.
 */
const openChecks = new Map<string, Promise<DeployCheck[]>>();

/**
 * Checks whether the user may deploy each site and read its source. Leaves out sites that aren't in the team's list.
 */
export async function rowAccess(
  config: AppConfig,
  siteIds: readonly string[],
  ask: AccessOperations = deployCheckDeps(config),
): Promise<Record<string, DeployCheck[]>> {
  const wanted = new Set(siteIds);
  const sites = (await listSites(config)).filter(({ id }) => wanted.has(id)).map(runSiteOf);
  const identity = await ask.identity();
  const rows = await Promise.all(
    sites.map(
      async (site): Promise<[string, DeployCheck[]]> => [site.id, await checksOf(site, identity, ask)],
    ),
  );
  return Object.fromEntries(rows);
}

/**
 * Returns the checks for a site. All sites in the shared repository share one result, for which it is enough that the
 * user can read the repository. Checking every site's folder would take too many requests.
 */
function checksOf(site: RunSite, identity: string, ask: AccessOperations): Promise<DeployCheck[]> {
  const source = pagesSource({ ...site, repoPath: null });
  const isShared = typeof source === "object" ? source.kind === "shared" : !site.repo;
  const repoPath = isShared ? null : site.repoPath;
  const key = JSON.stringify([identity, isShared ? null : site.repo, repoPath]);
  const running = openChecks.get(key);
  if (running) return running;
  const checks = withFreeSlot(() =>
    deployPreflight(
      {
        site: { ...site, repoPath, wpSiteId: null },
        environment: "staging",
        keys: ["permission", "repo"],
        checkOutput: !isShared,
      },
      ask,
    ),
  ).finally(() => openChecks.delete(key));
  openChecks.set(key, checks);
  return checks;
}

let free = MAX_PARALLEL_CHECKS;
const waiting: (() => void)[] = [];

async function withFreeSlot<T>(task: () => Promise<T>): Promise<T> {
  if (free > 0) free -= 1;
  else await new Promise<void>((resolve) => waiting.push(resolve));
  try {
    return await task();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else free += 1;
  }
}
