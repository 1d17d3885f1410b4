import type { DesignPage } from "../../../common/designs/pages.js";
import type { Card } from "../../../common/records/board.js";

/** Returns the chosen page, or the first one if it no longer exists. */
export function shownPage(pages: readonly DesignPage[], chosen: string): string {
  return pages.find(({ file }) => file === chosen)?.file ?? pages[0]?.file ?? "index.html";
}

export function previewAddress(cardId: string, base: string, page: string): string {
  return `/dna-preview/${cardId}/${base}${encodeURIComponent(page)}`;
}

/**
 * Returns the address where a client sees the published design and leaves comments. Null until all parts of it are
 * known.
 */
export function reviewLinkOf(
  baseUrl: string | undefined,
  { previewClientSlug, previewVersion }: Pick<Card, "previewClientSlug" | "previewVersion">,
): string | null {
  const base = (baseUrl ?? "").trim().replace(/\/+$/, "");
  return base && previewClientSlug && previewVersion
    ? `${base}/${previewClientSlug}/v${previewVersion}`
    : null;
}
