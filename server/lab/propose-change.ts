import type { ProposalInput, WriteMode } from "../../common/records/blueprint.js";
import type { ProposalOutcome } from "./boards/apply-proposal.js";
import { type LabContext, withBlueprint } from "./context.js";

export interface ProposalAnswer extends ProposalOutcome {
  mode: WriteMode;
  /** Null if the change has been applied. */
  proposalId: string | null;
}

/** Adds a change to the user's queue, or applies it at once if the user lets agents do that. */
export function proposeChange(
  ctx: LabContext,
  input: { blueprintId: string; proposal: ProposalInput },
): Promise<ProposalAnswer> {
  return withBlueprint(ctx, input, async (store, { id, writeMode: mode }) => {
    if (mode === "direct") {
      const { applied, skipped } = await store.applyProposalNow(id, input.proposal);
      return { mode, proposalId: null, applied, skipped };
    }
    const { proposal, skipped } = await store.propose(id, input.proposal);
    return { mode, proposalId: proposal.id, applied: [], skipped };
  });
}
