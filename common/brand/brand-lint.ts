import type { OrgBrand } from "../org-brand.js";

/** A place where a text breaks the brand guide. */
export interface BrandFinding {
  rule: string;
  /** Counted from 1; 0 for the text as a whole. */
  line: number;
  /** A sentence for people and agents. */
  detail: string;
}

/** Empty while there are no rules to look for. */
export function lintDocumentText(
  _text: string,
  _options: { orgBrand: Readonly<OrgBrand>; surface?: "document" | "email" },
): BrandFinding[] {
  return [];
}

/** Each rule once, with its count. */
export function summarizeFindings(findings: readonly BrandFinding[]): string {
  const counts = new Map<string, number>();
  for (const { rule } of findings) counts.set(rule, (counts.get(rule) ?? 0) + 1);
  return [...counts].map(([rule, count]) => `${rule} x${count}`).join(", ");
}
