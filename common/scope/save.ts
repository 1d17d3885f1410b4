import type { ScopeLink, ScopeRecord } from "../records/scope.js";
import { withProjectDates } from "./project-start.js";

/** The input for saving new project dates, including the dates of all phases that are given in weeks. */
export function scopeSaveInput(slug: string, scope: ScopeRecord, start: string | null, end: string | null) {
  return {
    slug,
    doc: withProjectDates(scope.doc, start, end),
    fileName: scope.fileName,
    baseVersion: scope.version,
    confirmReplace: false,
    merges: [],
  };
}

/** The inputs for moving a link to another item. */
export function scopeRelinkInputs(slug: string, link: ScopeLink, itemId: string) {
  return { link: scopeLinkInput(slug, link, itemId), unlink: { slug, linkId: link.id } };
}

export function scopeLinkInput(
  slug: string,
  { kind, ref, title, prState, itemId }: ScopeLink,
  newItemId = itemId,
) {
  const link = { slug, itemId: newItemId, kind, ref, title, source: "manual" as const };
  return prState === null ? link : { ...link, prState };
}

/** If the link is to a card, also names the card, so that it isn't suggested again. */
export function scopeUnlinkInput(slug: string, { id, kind, ref }: ScopeLink) {
  return { slug, linkId: id, ...(kind === "card" && { cardId: ref }) };
}
