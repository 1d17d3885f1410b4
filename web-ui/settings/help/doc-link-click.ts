import type { MouseEvent } from "react";
import { type DocLocation, parseDocLink } from "./doc-pages.js";

/**
 * Returns a click handler that opens links within the manual. Without it, they would only change the page's address.
 */
export function onDocLink(open: (location: DocLocation) => void): (event: MouseEvent) => void {
  return (event) => {
    const link = event.target instanceof Element ? event.target.closest("a[href]") : null;
    const location = parseDocLink(link?.getAttribute("href") ?? "");
    if (!location) return;
    event.preventDefault();
    open(location);
  };
}
