import { type RpcOutputs, rpc } from "../../../kit/rpc.js";
import { pageCache } from "../../../shell/page-cache.js";

export type StoredSecrets = RpcOutputs["secrets"]["get"];

/** Returns what the page may know about a project's secrets. Several editors share the query. */
export const useStoredSecrets = (projectId: string) => rpc.secrets.get.useQuery({ slug: projectId });

/**
 * Waits for a change, and then until the page has the new values. The caller must call the server directly, because the
 * page's cache would keep what was sent, including passwords.
 */
export async function changeSecrets(change: Promise<unknown>): Promise<void> {
  await change;
  await pageCache.secrets.get.invalidate();
}
