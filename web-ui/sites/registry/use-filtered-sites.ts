import { useState } from "react";
import { filterSites, type Site, type SiteFilter } from "./site-rules.js";

const NOBODY: ReadonlySet<string> = new Set();

/**
 * What the filter leaves of the sites. A row in which somebody works stays until they filter anew: an edit may take it
 * out of the filter, and it must not vanish under their hands.
 */
export function useFilteredSites(sites: readonly Site[], filter: SiteFilter) {
  const [held, setHeld] = useState({ filter, ids: NOBODY });
  const ids = held.filter === filter ? held.ids : NOBODY;
  const left = new Set(filterSites(sites, filter));
  return {
    shown: sites.filter((site) => left.has(site) || ids.has(site.id)),
    hold: (id: string) => {
      if (!ids.has(id)) setHeld({ filter, ids: new Set([...ids, id]) });
    },
  };
}
