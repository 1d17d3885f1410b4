import type { ServerContext } from "../../../server/api/context.js";
import { errorMessage } from "../../../server/lib/log.js";
import { type DeployedSites, deployedSitesBy } from "../../../server/sites/registry/deployed-sites.js";
import { ANYTHING } from "../../../server/store/cloud/answer-shapes.js";
import { askCloud } from "../../../server/store/cloud/ask-cloud.js";
import { CloudError, isRefusal } from "../../../server/store/cloud/cloud-error.js";
import { refreshOrgConnections } from "../../../server/store/cloud/org-connections.js";
import { requireCloud } from "../../../server/store/cloud/require-cloud.js";

/** The team cloud refused a request. */
export class RefusedError extends Error {
  override name = "RefusedError";

  constructor(
    readonly method: string,
    readonly path: string,
    readonly status: number,
  ) {
    super(`HTTP ${status}`);
  }
}

/** Opens the list of sites. Refusals become errors that the commands can explain. */
export function openRegistry(ctx: ServerContext): DeployedSites {
  const cloud = requireCloud(ctx);
  return deployedSitesBy((method, path, json) =>
    askCloud(cloud, path, ANYTHING, { method, json }).catch((error: unknown) => {
      if (isRefusal(error)) throw new RefusedError(method, path, error.status);
      const isReached = error instanceof CloudError && error.trouble === "unreadable";
      throw isReached ? error : new Error(`Failed to connect to cloud: ${errorMessage(error)}`);
    }),
  );
}

export async function readRegistry(sites: DeployedSites) {
  return sites.list().catch(explain("Failed to fetch deployed sites from cloud"));
}

/** Returns an error handler that adds what was attempted to the cloud's refusal. */
export function explain(what: string): (error: unknown) => never {
  return (error) => {
    throw error instanceof RefusedError ? new Error(`${what}: ${error.message}`) : error;
  };
}

/** Loads the organization's settings, because they name the repository that its designs share. */
export async function loadOrganization(ctx: ServerContext): Promise<void> {
  await refreshOrgConnections(ctx);
}
