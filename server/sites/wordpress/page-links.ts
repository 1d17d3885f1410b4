import { withoutTrailingSlashes } from "../../../common/without-end.js";
import type { StudioDeploy } from "../studio/studio-records.js";

export interface PageLink {
  name: string;
  /** The page's addresses: in the published design, and on the site. */
  sourceUrl: string;
  liveUrl: string;
}

/**
 * Returns the pages that a deploy has built, or that an update has changed. If an update has changed only the engine,
 * returns all pages.
 */
export function deployedPageLinks(
  deploy: Pick<StudioDeploy, "mode" | "record" | "publishUrl" | "siteUrl" | "changedPages">,
): PageLink[] {
  const { mode, record, publishUrl, siteUrl, changedPages = [] } = deploy;
  const base = publishUrl.endsWith("/") ? publishUrl : `${publishUrl}/`;
  const site = withoutTrailingSlashes(siteUrl);
  const pages = record?.pages ?? [];
  const changed = mode === "update" ? pages.filter(({ source }) => changedPages.includes(source)) : [];
  return (changed.length > 0 ? changed : pages).map(({ source, slug }) => ({
    name: source,
    sourceUrl: source === "index.html" ? base : base + source,
    liveUrl: `${site}/${slug}/`,
  }));
}
