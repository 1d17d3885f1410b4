import { pageCache } from "../../shell/page-cache.js";

/** After a change of the sites: their list, and what riroraz knows of them. */
export function refreshSites(): void {
  void pageCache.sites.list.invalidate();
  void pageCache.sites.rirorazStatus.invalidate();
}
