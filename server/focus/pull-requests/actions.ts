import { isObject, parseJson } from "../../../common/json.js";
import { LONG_GIT_MS } from "../../agents/git/git-call.js";
import { assertFolderTrusted } from "../../store/trust/folder-trust.js";
import type { FocusContext } from "../context.js";
import { recordFocusGitAudit } from "../git/audit.js";
import { resolveBaseBranch } from "../git/branch-changes.js";
import { listBranches } from "../git/branches.js";
import { withFolderLock } from "../git/index-lock.js";
import { isOtherBranch, pushBranch } from "../git/remotes.js";
import { readWorkingTreeStatus } from "../git/status.js";
import { focusWorkdir } from "../guards.js";
import { lookupPullRequest, type PullRequestLookup } from "./lookup.js";
import { type GhRun, runGh } from "./run-gh.js";

export interface NewPullRequest {
  sessionId: string;
  title: string;
  body: string;
  base: string;
  draft: boolean;
}

export interface PullRequestOutcome {
  ok: boolean;
  output: string;
  /** Explains what wasn't done if only a part of the change succeeded. */
  note?: string;
}

export async function pullRequestOf(
  folder: string,
): Promise<{ branch: string | null; base: string | null; lookup: PullRequestLookup }> {
  const [{ branch }, found] = await Promise.all([readWorkingTreeStatus(folder), resolveBaseBranch(folder)]);
  const base = found.name?.replace(/^origin\//, "") ?? null;
  const lookup: PullRequestLookup = branch
    ? await lookupPullRequest(folder, branch)
    : { kind: "ok", pr: null };
  return { branch, base, lookup };
}

/** Pushes the branch under its own name and opens a pull request. */
export async function openPullRequest(
  ctx: FocusContext,
  { sessionId, title, body, base, draft }: NewPullRequest,
): Promise<PullRequestOutcome & { url: string | null }> {
  const folder = await focusWorkdir(ctx, sessionId);
  const { branch, upstream } = await readWorkingTreeStatus(folder);
  if (!branch) return { ok: false, url: null, output: "Not on a branch." };
  const followsAnother = upstream === null || (await isOtherBranch(folder, branch));
  const push = await pushBranch(folder, followsAnother ? branch : undefined);
  await recordFocusGitAudit(ctx, { sessionId, folder, kind: "push" }, { ok: push.ok, step: "open-pr" });
  if (!push.ok) return { ok: false, url: null, output: push.output || "Push failed." };
  const words = ["--title", title, "--body", body, "--base", base, "--head", branch];
  const run = await runGh(["pr", "create", ...words, ...(draft ? ["--draft"] : [])], folder);
  if (run.exitCode !== 0) return { ok: false, url: null, output: run.stderr.trim() };
  const lines = run.stdout.split("\n").map((line) => line.trim());
  return { ok: true, url: lines.findLast((line) => line.startsWith("https://")) ?? null, output: "" };
}

export async function markPullRequestReady(folder: string, number: number): Promise<PullRequestOutcome> {
  return outcomeOf(await runGh(["pr", "ready", String(number)], folder));
}

export interface MergeChoice {
  sessionId: string;
  number: number;
  method: "merge" | "squash" | "rebase";
  deleteBranch: boolean;
}

export async function mergePullRequest(
  ctx: FocusContext,
  { sessionId, number, method, deleteBranch }: MergeChoice,
): Promise<PullRequestOutcome> {
  const folder = await focusWorkdir(ctx, sessionId);
  const branch = await readWorkingTreeStatus(folder).then(
    (status) => status.branch,
    () => null,
  );
  const args = ["pr", "merge", String(number), `--${method}`];
  const run = deleteBranch
    ? await mergeAndSwitch(ctx, sessionId, folder, [...args, "--delete-branch"])
    : outcomeOf(await runGh(args, folder));
  const outcome = run.ok ? run : ((await findMergedAnyway(folder, number, run.output, deleteBranch)) ?? run);
  if (outcome.ok) {
    const detail = { pr: number, method, branch };
    await recordFocusGitAudit(ctx, { sessionId, folder, kind: "merge" }, detail, { withBranch: false });
  }
  return outcome;
}

/**
 * Checks whether a pull request was merged although `gh` failed. After merging, `gh` switches to the base branch, which
 * fails in a worktree if the project's own folder has it checked out. Null if the pull request isn't merged, or if we
 * can't find out.
 */
async function findMergedAnyway(
  folder: string,
  number: number,
  refusal: string,
  deletesBranch: boolean,
): Promise<PullRequestOutcome | null> {
  const view = await runGh(["pr", "view", String(number), "--json", "state,headRefName"], folder);
  const found = view.exitCode === 0 ? parseJson(view.stdout) : null;
  if (!isObject(found) || found.state !== "MERGED") return null;
  if (!deletesBranch) return { ok: true, output: "" };
  const name = String(found.headRefName);
  const branches = await listBranches(folder).catch(() => null);
  const isLeft = branches?.some((branch) => branch.name === name) ?? true;
  const branch = isLeft ? `its branch ${name} is still here` : `its branch ${name} is deleted here`;
  return { ok: true, output: "", note: `#${number} is merged; ${branch}. gh said: ${refusal}` };
}

/**
 * Merges a pull request and deletes its branch. For that, `gh` switches the folder to another branch and pulls with its
 * own git calls. So this first checks whether the user allows the folder, and takes its lock.
 */
async function mergeAndSwitch(
  ctx: FocusContext,
  sessionId: string,
  folder: string,
  args: readonly string[],
): Promise<PullRequestOutcome> {
  await assertFolderTrusted(folder, "git");
  return withFolderLock(ctx, sessionId, async (realRoot) =>
    outcomeOf(await runGh(args, realRoot, { timeoutMs: LONG_GIT_MS })),
  );
}

function outcomeOf({ exitCode, stderr }: GhRun): PullRequestOutcome {
  return exitCode === 0 ? { ok: true, output: "" } : { ok: false, output: stderr.trim() };
}
