import { counted } from "../../kit/counted.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import type { Tone } from "../../kit/tone.js";
import { compactCount, costText, shortModelLabel } from "../model/texts.js";

type GithubState = RpcOutputs["focus"]["git"]["github"];
type GitStatus = Pick<
  RpcOutputs["focus"]["git"]["status"],
  "branch" | "detached" | "upstream" | "ahead" | "behind"
>;
type BranchState = RpcOutputs["focus"]["git"]["pr"];
export type PullRequest = Pick<
  NonNullable<Extract<BranchState["lookup"], { kind: "ok" }>["pr"]>,
  | "number"
  | "title"
  | "url"
  | "state"
  | "isDraft"
  | "checks"
  | "reviewDecision"
  | "mergeable"
  | "headRef"
  | "baseRef"
>;
export type Usage = NonNullable<RpcOutputs["focus"]["get"]["usage"]>;

export interface HeaderBadge {
  label: string;
  title: string;
  tone: Tone;
}

/**
 * Returns a badge with the GitHub account that is signed in, or with the reason why there is none. It warns if git
 * can't log in to the folder's remote. Null if there is no account and the folder needs none.
 */
export function githubBadge(
  state: GithubState,
): (Omit<HeaderBadge, "tone"> & { tone: "ok" | "warn" | "off" }) | null {
  const { user, remote, repo, installed, isSilent, httpsHelper } = state;
  if (!user && (remote === "other" || remote === "none")) return null;
  if (isSilent) return { tone: "off", label: "no answer", title: "GitHub did not answer." };
  if (!user) {
    const title = installed
      ? "The GitHub CLI is signed out. Run `gh auth login` in a terminal."
      : "Install the GitHub CLI (gh) and run `gh auth login`.";
    return { tone: "off", label: "not connected", title };
  }
  const signedIn = `Signed in to GitHub as ${user}.`;
  if (remote === "github-https" && !httpsHelper) {
    const title =
      `${signedIn} This repository's remote is HTTPS and Git has no login for it, so Fetch, Pull and Push fail. ` +
      `Run \`gh auth setup-git\`, or point origin at SSH (git@github.com:${repo ?? "owner/repo"}.git).`;
    return { tone: "warn", label: user, title };
  }
  const ways = {
    "github-ssh": `${repo} over SSH.`,
    "github-https": `${repo} over HTTPS, with Git's login helper.`,
    other: "This repository is not on GitHub.",
    none: "This folder has no origin remote.",
  };
  return { tone: "ok", label: user, title: `${signedIn} ${ways[remote]}` };
}

const prTones = { MERGED: "done", CLOSED: "neutral" } as const;

export function pullRequestBadge(pr: PullRequest): HeaderBadge & { url: string } {
  const words = pr.state === "OPEN" ? openWords(pr) : [pr.state.toLowerCase()];
  const tone = pr.state === "OPEN" ? openTone(pr) : prTones[pr.state];
  return {
    label: [`PR #${pr.number}`, ...words].join(" · "),
    title: `#${pr.number} ${pr.title} (${pr.headRef} → ${pr.baseRef}). Click to open it on GitHub.`,
    tone,
    url: pr.url,
  };
}

function openWords({ isDraft, checks, reviewDecision, mergeable }: PullRequest): string[] {
  return [
    isDraft && "draft",
    checks === "fail" && "checks failing",
    checks === "pending" && "checks running",
    reviewDecision === "CHANGES_REQUESTED" && "changes requested",
    reviewDecision === "APPROVED" && "approved",
    mergeable === "CONFLICTING" && "conflicts",
  ].filter((word) => word !== false);
}

function openTone({ checks, reviewDecision, mergeable }: PullRequest): Tone {
  const isBlocked =
    checks === "fail" || reviewDecision === "CHANGES_REQUESTED" || mergeable === "CONFLICTING";
  if (isBlocked) return "warn";
  return reviewDecision === "APPROVED" && checks !== "pending" ? "running" : "neutral";
}

export interface BranchBadgeText extends HeaderBadge {
  kind: "publish" | "sync" | "push" | "pull" | "pr" | "open-pr";
  /** The page that a click opens. Null if there is none. */
  url: string | null;
}

/**
 * Returns the next step for the folder's branch, such as pushing it, or else its pull request. Null if there is
 * neither, or no remote.
 */
export function branchBadge(
  { branch, detached, upstream, ahead, behind }: GitStatus,
  base: BranchState["base"],
  lookup: BranchState["lookup"],
  remote: GithubState["remote"],
): BranchBadgeText | null {
  if (detached || !branch || remote === "none") return null;
  const badge = (kind: BranchBadgeText["kind"], label: string, title: string, tone: Tone = "neutral") => ({
    kind,
    label,
    title,
    tone,
    url: null,
  });
  // A branch that was created from "origin/main" tracks that, but a push creates a remote branch with its own name.
  if (!upstream || upstream.slice(upstream.indexOf("/") + 1) !== branch) {
    // With a pull request, the branch is on the remote, even if it doesn't track its remote branch.
    if (lookup.kind === "ok" && lookup.pr) return { kind: "pr", ...pullRequestBadge(lookup.pr) };
    const title = `${branch} is not on the remote yet. Push it to origin to publish it.`;
    return badge("publish", "Publish branch", title);
  }
  if (ahead > 0 && behind > 0) {
    const title = `${ahead} commits to push and ${behind} to pull; this branch and ${upstream} have both moved on.`;
    return badge("sync", `↑${ahead} ↓${behind}`, title, "warn");
  }
  if (ahead > 0) return badge("push", `Push ${ahead}`, `${counted(ahead, "commit")} to push to ${upstream}.`);
  if (behind > 0)
    return badge("pull", `Pull ${behind}`, `${counted(behind, "commit")} to pull from ${upstream}.`);
  if (lookup.kind !== "ok") return null;
  if (lookup.pr) return { kind: "pr", ...pullRequestBadge(lookup.pr) };
  if (!base || base === branch) return null;
  return badge(
    "open-pr",
    "Open PR",
    `${branch} is up to date and has no pull request. Open one against ${base} from the Changes tab.`,
  );
}

/** Returns a badge with the session's tokens and costs. Null before the agent's first answer. */
export function usageBadge(usage: Usage | null): Omit<HeaderBadge, "tone"> | null {
  if (!usage || usage.messages === 0) return null;
  const { inputTokens, cacheReadTokens, cacheCreationTokens, outputTokens, costUsd } = usage;
  const into = inputTokens + cacheReadTokens + cacheCreationTokens;
  const full = (count: number) => count.toLocaleString("en-US");
  const label = [`↓ ${compactCount(into)}`, `↑ ${compactCount(outputTokens)}`];
  if (costUsd !== null) label.push(costText(costUsd));
  const title = [
    `${usage.model ? shortModelLabel(usage.model) : "unknown model"} · ${counted(usage.messages, "call")}`,
    `Into the model: ${full(into)} tokens (${full(inputTokens)} fresh, ${full(cacheReadTokens)} read from cache, ` +
      `${full(cacheCreationTokens)} written to cache)`,
    `Out of the model: ${full(outputTokens)} tokens`,
    `Context now: ${compactCount(usage.contextTokens)} tokens`,
    costUsd === null
      ? "Cost: no price for this model in the table"
      : `Cost at API rates: ${costText(costUsd)}. A subscription pays by plan, so this is the equivalent, not a bill.`,
  ];
  return { label: label.join(" · "), title: title.join("\n") };
}
