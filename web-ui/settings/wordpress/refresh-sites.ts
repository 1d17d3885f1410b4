import { pageCache } from "../../shell/page-cache.js";

/** Reloads the list of sites, and what riroraz knows about them. Call this after a change of the sites. */
export function refreshSites(): void {
  void pageCache.sites.list.invalidate();
  void pageCache.sites.rirorazStatus.invalidate();
}
