/*
 * Finds deployed sites in the team's list and reduces a site to the fields that the steps of a run
 * use.
 */
import type { AppConfig } from "../../../common/records/config.js";
import type { DeployedSite } from "../../../common/records/deployed-site.js";
import { RpcError } from "../../lib/rpc-error.js";
import { ANYTHING } from "../../store/cloud/answer-shapes.js";
import { deployedSitesBy } from "../registry/deployed-sites.js";
import { askBrain, type BrainOf, ownBrain } from "./brain-api.js";
import type { RunSite } from "./machine-step.js";

/** Returns the team's sites from the cloud that keeps the runs. */
export async function listSites(
  config: Pick<AppConfig, "cloud">,
  brain: BrainOf = ownBrain,
): Promise<DeployedSite[]> {
  return deployedSitesBy((_, path) => askBrain(brain(config), path, ANYTHING)).list();
}

/**
 * Fetches the whole list and searches it by id. An unknown id gives an `RpcError`, which `asRpc`
 * passes on unchanged.
 */
export async function findDeployedSite(config: Pick<AppConfig, "cloud">, siteId: string): Promise<RunSite> {
  const site = (await listSites(config)).find(({ id }) => id === siteId);
  if (!site) throw new RpcError("NOT_FOUND", "Site not found");
  return runSiteOf(site);
}

/**
 * Uses `||` so that an empty string becomes null just as a missing value does, which leaves
 * callers one case to check.
 */
export function runSiteOf({ id, repo, repoPath, wpSiteId }: DeployedSite): RunSite {
  return { id, repo: repo || null, repoPath: repoPath || null, wpSiteId: wpSiteId || null };
}
