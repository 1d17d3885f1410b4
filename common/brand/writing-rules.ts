import type { OrgBrand } from "../org-brand.js";

export type WritingKind = "document" | "email" | "social" | "internal";

/** How an organization wants a text of some kind to be made, for a prompt. Empty while no such rules are known. */
export function brandWritingRules(_kind: WritingKind, _options: { orgBrand: Readonly<OrgBrand> }): string {
  return "";
}
