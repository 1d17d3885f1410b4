import { type OutcomeText, outcomeText } from "../../../common/completion/outcome.js";
import type { ApproveInput, ApproveResult } from "../cards/types.js";

/** What a completion leaves to report, and what the user can do about it. The most likely choice comes first. */
export interface CompletionOutcome extends OutcomeText {
  followUps: FollowUp[];
}

export type FollowUp =
  /** Completes the card again, with these decisions in addition to the earlier ones. */
  | { kind: "approve"; label: string; extra: Partial<ApproveInput> }
  | { kind: "retryPush"; label: string; branch: string };

/** Returns what to report after a completion. Null if there is nothing to report. */
export function completionOutcome(result: ApproveResult | null | undefined): CompletionOutcome | null {
  const text = result && outcomeText(result);
  return text ? { ...text, followUps: followUpsOf(result) } : null;
}

function followUpsOf(result: ApproveResult): FollowUp[] {
  if (result.ok) {
    const { push } = result;
    // Only offer another push after these failures, because a protected branch would refuse it again.
    if (push?.state !== "rejected" && push?.state !== "failed") return [];
    return [{ kind: "retryPush", label: `Fetch and send '${push.branch}' up`, branch: push.branch }];
  }
  switch (result.blocked) {
    case "untrackedFiles": {
      const them = result.files.length === 1 ? "it" : "them";
      if (result.isDesign) {
        return [
          again(`Save ${them} and finish`, { untracked: "include" }),
          again(`Leave ${them} out`, { untracked: "leave" }),
        ];
      }
      return [
        again(`Include ${them} and complete`, { untracked: "include" }),
        again(`Complete without ${them}`, { untracked: "leave" }),
      ];
    }
    case "checkoutDirty":
      return [
        ...(result.clashing.length === 0
          ? [again("Carry the changes over and complete", { dirtyBase: "carry" })]
          : []),
        again("Complete again", {}),
        again("Complete without landing", { dirtyBase: "skip" }),
      ];
    case "branchMoved":
      return [again("Repair and complete", { repairHeads: result.heads })];
    case "branchDiverged":
      return [];
    case "requestOpen":
      return [
        again("Complete without landing", { dirtyBase: "skip" }),
        again(`Merge into '${result.base}' here`, { skipBaseSync: true }),
      ];
    case "baseDiverged":
      return [again("Complete using the local branch", { skipBaseSync: true })];
  }
}

const again = (label: string, extra: Partial<ApproveInput>): FollowUp => ({ kind: "approve", label, extra });
