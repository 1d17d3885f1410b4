import { partsOf } from "../../../common/parts-of.js";
import { counted } from "../counted.js";

/** What the server proposes for one keyword or one dependency. */
export interface KeywordProposal {
  kind: "update" | "keep" | "stale" | "add";
  /** The current keyword; null for a new one. */
  current: string | null;
  proposed: string;
  reason: string;
  defaultChecked: boolean;
}

export function parseKeywords(text: string): string[] {
  return partsOf(text, ",");
}

/**
 * Returns the new keywords: every ticked proposal, and the old keyword of an update that isn't ticked. All others are
 * dropped.
 */
export function applyProposals(
  proposals: readonly KeywordProposal[],
  isTicked: (proposal: KeywordProposal) => boolean,
): string[] {
  const byName = new Map<string, string>();
  for (const proposal of proposals) {
    const keyword = isTicked(proposal)
      ? proposal.proposed
      : proposal.kind === "update"
        ? proposal.current
        : null;
    if (keyword && !byName.has(keyword.toLowerCase())) byName.set(keyword.toLowerCase(), keyword);
  }
  return [...byName.values()];
}

export function summarizeProposals(proposals: readonly KeywordProposal[]): string {
  const own = proposals.filter(({ kind }) => kind !== "add");
  const changes = own.filter(({ kind }) => kind !== "keep").length;
  if (own.length === 0) return "No keywords yet.";
  if (changes === 0) return "Your keywords match the project's dependencies.";
  return counted(changes, "suggested change");
}
