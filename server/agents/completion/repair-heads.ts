import type { Blocked } from "../../../common/completion/results.js";
import { errorMessage, log } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { SessionManager } from "../../store/sessions/session-manager.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { findBase } from "../git/find-base.js";
import { DESIGN_BASE_BRANCH } from "../git/refs.js";
import {
  checkWorktreeHead,
  describeBranchDiverged,
  describeBranchMoved,
  type HeadCheckEntry,
  moveBranchToHead,
  sampleCommits,
} from "../git/worktree-head.js";
import type { ApproveOptions } from "./approve-options.js";
import { type CardRepository, type CardWork, withWorktree } from "./card-work.js";
import { returnToReview } from "./hand-back.js";
import { setCompletionStep } from "./progress.js";
import { firstLine } from "./sentences.js";

type Sessions = Pick<SessionManager, "returnToReview">;

interface CheckedHead extends HeadCheckEntry {
  /** Whether the worktree is at the branch's own commit. There is then nothing to decide about its commits. */
  isAtBranch?: boolean;
}

const NOT_ON_BRANCH = "The worktree is not on the card's branch.";

/**
 * Makes sure that each worktree is on the card's branch, because that branch is what gets merged. A branch that is only
 * behind its worktree is moved forward, once the user has seen which commits that adds. Null if the completion can
 * continue.
 */
export async function repairWorktreeHeads(
  sessions: Sessions,
  taskId: string,
  work: CardWork,
  repairHeads?: ApproveOptions["repairHeads"],
): Promise<Blocked | null> {
  const repositories = await withWorktree(work);
  const checks = await Promise.all(repositories.map((repository) => checkHead(repository, work.branch)));
  const entries = checks.filter(({ check }) => check.state !== "onBranch");
  if (entries.length === 0) return null;

  const blocked = judge(entries, repairHeads);
  if (blocked) {
    await returnToReview(sessions, taskId, NOT_ON_BRANCH);
    return blocked;
  }
  for (const entry of entries) {
    const stillBlocked = await moveBranch(sessions, taskId, entry);
    if (stillBlocked) return stillBlocked;
  }
  return null;
}

async function checkHead(
  { repo, repoPath, worktree, baseRef }: CardRepository,
  branch: string,
): Promise<CheckedHead> {
  const entry = { dir: worktree, repo, branch, base: null, pinned: baseRef === DESIGN_BASE_BRANCH };
  try {
    const check = await checkWorktreeHead(worktree, branch, null);
    if (check.state !== "behind") return { ...entry, check };
    if (!check.branchMissing && check.commits.total === 0) return { ...entry, check, isAtBranch: true };
    const base = await findBase(repoPath, baseRef);
    const [ref] = base?.refs ?? [];
    if (!base || !ref) return { ...entry, check };
    // Also list the branch's own commits, because completing the card merges them as well.
    const commits = await sampleCommits(worktree, [check.headSha, "--not", ref]);
    return { ...entry, base: base.name, check: { ...check, commits } };
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    const reason = firstLine(errorMessage(error)) ?? "git gave no reason";
    throw new RpcError("CONFLICT", `Could not check the worktree at ${worktree}: ${reason}`);
  }
}

function judge(entries: readonly CheckedHead[], repairHeads: ApproveOptions["repairHeads"]) {
  const stuck = entries.filter(({ check }) => check.state === "diverged" || check.state === "rebasing");
  if (stuck.length > 0) return diverged(stuck);
  const asked = entries.filter(({ isAtBranch }) => !isAtBranch);
  const isSeen = asked.every(
    ({ dir, check }) =>
      check.state !== "behind" ||
      (repairHeads && Object.hasOwn(repairHeads, dir) && repairHeads[dir] === check.headSha),
  );
  return isSeen ? null : moved(asked);
}

function diverged(entries: readonly HeadCheckEntry[]): Blocked {
  return { ok: false, blocked: "branchDiverged", message: describeBranchDiverged(entries) };
}

function moved(entries: readonly HeadCheckEntry[]): Blocked {
  const heads = entries.flatMap(({ dir, check }) => (check.state === "behind" ? [[dir, check.headSha]] : []));
  return {
    ok: false,
    blocked: "branchMoved",
    message: describeBranchMoved(entries),
    heads: Object.fromEntries(heads),
  };
}

async function moveBranch(
  sessions: Sessions,
  taskId: string,
  entry: HeadCheckEntry,
): Promise<Blocked | null> {
  const { dir, branch } = entry;
  setCompletionStep(taskId, `Moving ${branch} to the worktree's commit…`);
  const move = await moveBranchToHead(dir, branch).catch((error: unknown) => {
    if (error instanceof FolderNotTrustedError) throw error;
    return { ok: false, error: firstLine(errorMessage(error)) } as const;
  });
  if (move.ok) {
    log("approve", `${taskId}: moved ${branch} to HEAD in ${dir}`);
    return null;
  }
  if ("error" in move) {
    await returnToReview(sessions, taskId, NOT_ON_BRANCH);
    throw new RpcError("CONFLICT", `Could not move ${branch} to the worktree's commit: ${move.error}`);
  }
  // New commits were made in the meantime, so check again.
  const check = await checkWorktreeHead(dir, branch, null);
  if (check.state === "onBranch") return null;
  await returnToReview(sessions, taskId, NOT_ON_BRANCH);
  const now = [{ ...entry, check }];
  return check.state === "behind" ? moved(now) : diverged(now);
}
