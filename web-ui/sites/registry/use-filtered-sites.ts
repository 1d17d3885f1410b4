import { useState } from "react";
import { filterSites, type Site, type SiteFilter } from "./site-rules.js";

const NOBODY: ReadonlySet<string> = new Set();
/** Only this many rows are drawn at first, because a row has sixty elements and there may be thousands of sites. */
const DRAWN_AT_ONCE = 100;

/**
 * Returns the sites that match the filter, as far as the user has scrolled. A row that the user works in stays until
 * they change the filter, because it could otherwise disappear after an edit, or when a colleague adds a site.
 */
export function useFilteredSites(sites: readonly Site[], filter: SiteFilter) {
  const [held, setHeld] = useState({ filter, ids: NOBODY });
  const ids = held.filter === filter ? held.ids : NOBODY;
  const [drawn, setDrawn] = useState(DRAWN_AT_ONCE);
  const left = filterSites(sites, filter);
  const near = new Set(left.slice(0, drawn));
  return {
    shown: sites.filter((site) => near.has(site) || ids.has(site.id)),
    drawMore: left.length > drawn ? () => setDrawn(drawn + DRAWN_AT_ONCE) : undefined,
    hold: (id: string) => {
      if (!ids.has(id)) setHeld({ filter, ids: new Set([...ids, id]) });
    },
  };
}
