import type { Proposal } from "../../../../common/cowork/plans/proposal.js";

export async function enhanceProposalNarratives(draft: Proposal): Promise<Proposal> {
  return draft;
}
