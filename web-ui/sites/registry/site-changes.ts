import type { SiteStatus } from "../../../common/records/deployed-site.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import type { SiteEdit } from "./site-rules.js";

const STATUS = "site status";

/** Ends when the list on the page has it, too. Fails with the server's sentence. */
export async function changeSite(id: string, changes: SiteEdit, began?: object): Promise<void> {
  await server.dnaGit.updateSite.mutate({ id, ...changes, ...(began && { began }) }, longCall);
  const { listDeployedSites } = pageCache.coworker;
  // An answer that was asked for before has the old text.
  await listDeployedSites.cancel();
  listDeployedSites.setData(undefined, (sites) =>
    sites?.map((site) => (site.id === id ? { ...site, ...changes } : site)),
  );
  void listDeployedSites.invalidate();
}

/** One at a time for the whole list. */
export const useIsStatusChanging = () => useIsUnderWay(STATUS);

export function changeSiteStatus(id: string, status: SiteStatus): Promise<unknown> {
  return onceAtATime(STATUS, async () => {
    try {
      await changeSite(id, { status });
      showToast("Updated", "success");
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
  });
}
