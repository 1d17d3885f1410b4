/*
 * Turns what the server knows about a branch's pull request into words for the page: short labels
 * with a tone, an explanation when the lookup failed, and prompts that ask an agent to repair the
 * pull request. The exported functions only compute values from their argument and don't depend on
 * each other. The types are derived from the RPC output, so the two label tables must have an
 * entry for each check result and review decision that the server can report.
 */
import type { RpcOutputs } from "../../../kit/rpc.js";
import type { Tone } from "../../../kit/tone.js";

export type BranchState = RpcOutputs["focus"]["git"]["pr"];
/**
 * A lookup can succeed without finding a pull request. That case is stripped here, so callers must
 * rule it out first.
 */
export type PullRequest = NonNullable<Extract<BranchState["lookup"], { kind: "ok" }>["pr"]>;
type Failure = Exclude<BranchState["lookup"], { kind: "ok" }>;

export interface StateItem {
  text: string;
  tone: Tone;
  pulse?: boolean;
}

const checks: Record<PullRequest["checks"], StateItem> = {
  pass: { text: "checks passing", tone: "running" },
  fail: { text: "checks failing", tone: "blocked" },
  pending: { text: "checks running", tone: "warn", pulse: true },
  none: { text: "no checks", tone: "neutral" },
};

const reviews: Record<NonNullable<PullRequest["reviewDecision"]>, StateItem> = {
  APPROVED: { text: "approved", tone: "running" },
  CHANGES_REQUESTED: { text: "changes requested", tone: "blocked" },
  REVIEW_REQUIRED: { text: "review required", tone: "warn" },
};

function stateOf({ state, isDraft }: PullRequest): StateItem {
  if (state === "MERGED") return { text: "merged", tone: "done" };
  if (state === "CLOSED") return { text: "closed", tone: "neutral" };
  // Being a draft counts only once merged and closed are ruled out, so a closed draft reads
  // "closed".
  return isDraft ? { text: "draft", tone: "neutral" } : { text: "open", tone: "running" };
}

/** Describes the state of a pull request. */
export function stateItems(pr: PullRequest): StateItem[] {
  const { reviewDecision, mergeable, baseRef } = pr;
  // Gives two to four items. An open pull request with failing checks, no review decision and a
  // conflict with main gives "open", "checks failing" and "conflicts with main".
  return [
    stateOf(pr),
    checks[pr.checks],
    ...(reviewDecision ? [reviews[reviewDecision]] : []),
    ...(mergeable === "CONFLICTING" ? [{ text: `conflicts with ${baseRef}`, tone: "warn" as const }] : []),
  ];
}

/** Explains why we can't tell whether there is a pull request. */
export function lookupFailureText(lookup: Failure): string {
  switch (lookup.kind) {
    case "no-gh":
      return "Install the GitHub CLI (gh) to see and open pull requests here.";
    case "not-authed":
      return "Run `gh auth login` to see and open pull requests here.";
    case "no-remote":
      return "This repository has no GitHub remote.";
    case "error":
      // An empty message also falls back to the fixed sentence, which `??` would let through.
      return lookup.message || "gh could not answer.";
  }
}

export interface Repair {
  label: string;
  /** The prompt for the agent. */
  prompt: string;
}

/**
 * `state` is the result of the checks here, not the open, closed or merged state that `stateOf`
 * reads. Both repairs are returned if both problems exist, and an empty array if neither does.
 */
export function repairsOf({ number, checks: state, mergeable, baseRef }: PullRequest): Repair[] {
  const repairs: Repair[] = [];
  if (state === "fail") {
    repairs.push({
      label: "Fix checks with Claude",
      prompt:
        `Pull request #${number} has failing checks. Run \`gh pr checks ${number}\` to see which, ` +
        "read their logs with `gh run view --log-failed`, fix the causes, and push.",
    });
  }
  if (mergeable === "CONFLICTING") {
    repairs.push({
      label: "Resolve conflicts with Claude",
      prompt:
        `Pull request #${number} conflicts with ${baseRef}. Fetch, merge origin/${baseRef} into this branch, ` +
        "resolve every conflict keeping both sides' intent, run the tests, and push.",
    });
  }
  return repairs;
}
