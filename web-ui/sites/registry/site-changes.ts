import type { SiteStatus } from "../../../common/records/deployed-site.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import type { SiteEdit } from "./site-rules.js";

const STATUS = "site status";

/** Changes a site and updates the list on the page. If it fails, throws the server's message. */
export async function changeSite(id: string, changes: SiteEdit, began?: object): Promise<void> {
  await server.dnaGit.updateSite.mutate({ id, ...changes, ...(began && { began }) }, longCall);
  const { listDeployedSites } = pageCache.coworker;
  // Cancel a request that is still in progress, because its list has the old values.
  await listDeployedSites.cancel();
  listDeployedSites.setData(undefined, (sites) =>
    sites?.map((site) => (site.id === id ? { ...site, ...changes } : site)),
  );
  void listDeployedSites.invalidate();
}

/** Whether the status of any site is being changed. Only one can be changed at a time. */
export const useIsStatusChanging = () => useIsUnderWay(STATUS);

export function changeSiteStatus(id: string, status: SiteStatus): Promise<unknown> {
  return runOnceAtATime(STATUS, async () => {
    try {
      await changeSite(id, { status });
      showToast("Updated", "success");
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
  });
}
