import { pageCache } from "../../shell/page-cache.js";

/** Call this after a change of the sites. Reads their list again, and what riroraz knows about them. */
export function refreshSites(): void {
  void pageCache.sites.list.invalidate();
  void pageCache.sites.rirorazStatus.invalidate();
}
