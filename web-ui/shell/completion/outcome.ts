import { describeEditsCopies } from "../../../common/edits-copy.js";
import { describeGoneBases } from "../../../common/merged-work.js";
import type { ApproveInput, ApproveResult, PushResult } from "../cards/types.js";

const MAX_NAMED_FILES = 5;

/** What a completion leaves to be said. */
export interface CompletionOutcome {
  text: string;
  /** The card is complete, and only part of it went another way than meant. */
  tone: "error" | "warn";
  /** What the user can do about it, the likeliest first. */
  followUps: FollowUp[];
}

export type FollowUp =
  /** Completes the card again, with these decisions added to the earlier ones. */
  | { kind: "approve"; label: string; extra: Partial<ApproveInput> }
  | { kind: "retryPush"; label: string; branch: string };

/** Null when all went as meant. */
export function completionOutcome(result: ApproveResult | null | undefined): CompletionOutcome | null {
  if (!result) return null;
  const warning = result.published?.warning;
  if (!result.ok) {
    const parts = ["The card was not completed.", result.message, blockedAdvice(result.blocked), warning];
    return { text: joined(parts), tone: "error", followUps: followUpsOf(result) };
  }
  const { push, unlanded, leftBehind, merged = [], editsCopies = [] } = result;
  const detail = joined([
    describeGoneBases(merged),
    unlanded && `The work is on '${unlanded.branch}' and did not land on '${unlanded.base}'.`,
    leftBehind && leftBehindText(leftBehind.files, leftBehind.path),
    leftBehind?.elsewhere && leftBehindText(leftBehind.elsewhere.files, leftBehind.elsewhere.path),
    describeEditsCopies(editsCopies),
    warning,
  ]);
  const pushed = pushOutcomeText(push);
  if (pushed) return { text: joined([pushed, detail]), tone: "error", followUps: followUpsOf(result) };
  return detail ? { text: `The card is complete. ${detail}`, tone: "warn", followUps: [] } : null;
}

/** Undefined when the push needs no words. */
function pushOutcomeText(push: PushResult | null | undefined): string | undefined {
  if (!push) return undefined;
  const { branch, error } = push;
  const done = `The card is complete and its work is on '${branch}' here, but`;
  switch (push.state) {
    case "rejected":
      return `${done} '${branch}' could not be sent up because someone else pushed to it first.`;
    case "denied":
      return `${done} '${branch}' is protected, so it could not be sent up. It will need a pull request.`;
    case "failed":
      return `${done} sending '${branch}' up failed: ${error || "unknown error"}`;
    default:
      return undefined;
  }
}

export function fileListText(files: readonly string[]): string {
  const more = files.length - MAX_NAMED_FILES;
  const named = files.slice(0, MAX_NAMED_FILES).join(", ");
  return more > 0 ? `${named} and ${more} more` : named;
}

function leftBehindText(files: readonly string[], path: string): string | undefined {
  if (files.length === 0) return undefined;
  const [were, stay] = files.length === 1 ? ["was", "stays"] : ["were", "stay"];
  return `${fileListText(files)} ${were} not included and ${stay} in ${path}.`;
}

function blockedAdvice(blocked: string): string | undefined {
  if (["untrackedFiles", "checkoutDirty", "branchMoved", "branchDiverged"].includes(blocked))
    return undefined;
  return "You can complete it against the branch as it stands here, and reconcile with the remote afterwards.";
}

function followUpsOf(result: ApproveResult): FollowUp[] {
  if (result.ok) {
    const { push } = result;
    if (push?.state !== "rejected") return [];
    return [{ kind: "retryPush", label: `Fetch and send '${push.branch}' up`, branch: push.branch }];
  }
  switch (result.blocked) {
    case "untrackedFiles": {
      const them = result.files.length === 1 ? "it" : "them";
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
    default:
      return [again("Complete using the local branch", { skipBaseSync: true })];
  }
}

const again = (label: string, extra: Partial<ApproveInput>): FollowUp => ({ kind: "approve", label, extra });

function joined(parts: readonly (string | null | undefined)[]): string {
  return parts.filter(Boolean).join(" ");
}
