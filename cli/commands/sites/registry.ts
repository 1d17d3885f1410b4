import type { ServerContext } from "../../../server/api/context.js";
import { errorMessage } from "../../../server/lib/log.js";
import { type DeployedSites, deployedSites } from "../../../server/sites/registry/deployed-sites.js";
import { requireCloudConnection } from "../../../server/store/cloud/cloud-api.js";
import { jsonRequest, withSilenceLimit } from "../../../server/store/cloud/cloud-fetch.js";
import { fetchOrgConnections, loadOrgConnections } from "../../../server/store/cloud/org-connections.js";
import { bearer } from "../../../server/store/tokens/bearer.js";

/** The team cloud said no. */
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

/** The list of sites, with refusals as the commands tell them. */
export function openRegistry(ctx: ServerContext): DeployedSites {
  const cloud = requireCloudConnection(ctx);
  return deployedSites(cloud, (method, path, body) => {
    const init = body === undefined ? { method, headers: {} } : jsonRequest(method, body);
    const headers = { ...init.headers, authorization: bearer(cloud.apiToken) };
    return withSilenceLimit(async (signal) => {
      const response = await fetch(cloud.baseUrl + path, { ...init, headers, signal }).catch(
        (error: unknown) => {
          throw new Error(`Failed to connect to cloud: ${errorMessage(error)}`);
        },
      );
      if (!response.ok) throw new RefusedError(method, path, response.status);
      const text = await response.text();
      return text.trim() ? JSON.parse(text) : null;
    });
  });
}

export async function readRegistry(sites: DeployedSites) {
  return sites.list().catch(explain("Failed to fetch deployed sites from cloud"));
}

/** Puts what was tried before the cloud's refusal. */
export function explain(what: string): (error: unknown) => never {
  return (error) => {
    throw error instanceof RefusedError ? new Error(`${what}: ${error.message}`) : error;
  };
}

/** The organization says which repository its designs share. */
export async function loadOrganization(ctx: ServerContext): Promise<void> {
  await loadOrgConnections(fetchOrgConnections(ctx));
}
