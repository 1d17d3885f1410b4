import type { ProposalInput, WriteMode } from "../../common/records/blueprint.js";
import type { ProposalOutcome } from "./boards/apply-proposal.js";
import { type LabContext, withBlueprint } from "./context.js";

export interface ProposalAnswer extends ProposalOutcome {
  mode: WriteMode;
  /** Null if the change was applied at once, because nothing is queued then. */
  proposalId: string | null;
}

/** Queues an agent's change for the user's review, or applies it at once if the user allows that. */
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
