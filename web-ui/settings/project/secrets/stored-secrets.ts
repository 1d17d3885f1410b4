import { type RpcOutputs, rpc } from "../../../kit/rpc.js";
import { pageCache } from "../../../shell/page-cache.js";

export type StoredSecrets = RpcOutputs["secrets"]["get"];

/** What the page may know of a project's secrets. Several editors share it. */
export const useStoredSecrets = (projectId: string) => rpc.secrets.get.useQuery({ slug: projectId });

/**
 * Waits for a change, and then until the page has what is stored now. The change is a plain call, since the page's
 * cache would keep what was sent, passwords and all.
 */
export async function changeSecrets(change: Promise<unknown>): Promise<void> {
  await change;
  await pageCache.secrets.get.invalidate();
}
