import { type Carry, fastForwardLand, type LandResult, moveForward, syncBaseWithRemote } from "./land.js";
import { holdsWorkOf, mergedTree } from "./landed-work.js";
import {
  autoMergeMemoryConflicts,
  conflictFilesOf,
  isConflictOutput,
  isMemoryPath,
} from "./merge-conflicts.js";
import { forkOf, readRefs } from "./read-refs.js";
import { isAncestor } from "./refs.js";
import type { MergeBackResult } from "./results.js";
import { gitRun } from "./run-git.js";
import { type FailedMerge, tryMerge } from "./try-merge.js";

const MAX_ERROR_CHARACTERS = 400;

/** A card's worktree on its way back. */
export interface Task {
  repo: string;
  worktree: string;
  taskId: string;
  branch: string;
}

/** What is known of a base before the repository's queue is entered. */
export interface Base {
  name: string;
  remotes: string[];
  /** Whether its remote answered just now. */
  isFetched: boolean;
}

export interface BringOptions {
  skipBaseSync?: boolean;
  carry?: Carry;
}

/** What kept the work from its base, told exactly enough for the next step. */
export type Stop = Omit<MergeBackResult, "merged" | "branchName">;

/**
 * Merges the base into the task's branch, in the task's own worktree, and moves the base forward onto the result.
 * Null when the base holds the work. Each look at the repository is a process, so one answers several questions.
 */
export async function bringOntoBase(
  { repo, worktree, branch }: Task,
  { name, remotes: [remote], isFetched }: Base,
  { skipBaseSync = false, carry }: BringOptions,
): Promise<Stop | null> {
  const [baseRef, taskRef] = [`refs/heads/${name}`, `refs/heads/${branch}`];
  const remoteRef = `refs/remotes/${remote}/${name}`;
  const look = () => readRefs(repo, [baseRef, taskRef, remoteRef]);
  let refs = await look();
  if (isFetched && refs.get(remoteRef)?.commit !== refs.get(baseRef)?.commit) {
    const sync = await syncBaseWithRemote(repo, name, remote ? [remote] : [], { skipFetch: true, carry });
    if (sync.state === "diverged" && !(await isAncestor(repo, remoteRef, taskRef))) {
      return { conflict: false, baseDiverged: true, error: sync.error };
    }
    refs = await look();
  }

  const [base, task] = [refs.get(baseRef), refs.get(taskRef)];
  if (!base || !task) return stopOf(name, await fastForwardLand(repo, name, branch));
  if (base.tree === task.tree) return null;
  if (skipBaseSync && refs.has(remoteRef) && (await holdsWorkOf(repo, remoteRef, taskRef))) return null;
  const fork = await forkOf(repo, base.commit, task.commit);
  if (fork === base.commit) {
    const move = { base: name, before: base, ref: branch, commit: task.commit, carry };
    return stopOf(name, await moveForward(repo, move));
  }
  if (fork === task.commit || (await mergedTree(repo, baseRef, taskRef)) === base.tree) return null;
  const failed = await tryMerge(worktree, name);
  const stop = failed && (await settleMerge(worktree, failed));
  return stop ?? stopOf(name, await fastForwardLand(repo, name, branch, { carry }));
}

function stopOf(base: string, landing: LandResult): Stop | null {
  if (landing.landed) return null;
  if (landing.reason === "notFastForward") {
    return { conflict: false, notFastForward: true, error: landing.error };
  }
  const { checkout, files, clashing, carryError, error } = landing;
  const landBlocked = { base, checkout, files, clashing, ...(carryError && { carryError }) };
  return { conflict: false, landBlocked, error };
}

/** For a card without a base: its work goes onto whatever the repository has checked out. */
export async function bringWhereRepoIs({ repo, branch }: Task): Promise<Stop | null> {
  if (await holdsWorkOf(repo, "HEAD", `refs/heads/${branch}`)) return null;
  // This is the user's own checkout, and their open edits stay where they are.
  const failed = await tryMerge(repo, branch, ["--no-autostash", "--no-overwrite-ignore"]);
  return failed && settleMerge(repo, failed);
}

/** Solves a merge that only memory files stopped. Every other one is taken back, and told. */
async function settleMerge(folder: string, failed: FailedMerge): Promise<Stop | null> {
  let isSettled = false;
  try {
    if (!isConflictOutput(failed.output)) {
      return { conflict: false, error: cut(failed.output || failed.error.message) };
    }
    const paths = await conflictFilesOf(folder);
    const others = paths.filter((path) => !isMemoryPath(path));
    const stop = { conflict: true, conflictFiles: others.length > 0 ? others : paths };
    const canSolve = paths.length > 0 && others.length === 0;
    if (!canSolve || !(await autoMergeMemoryConflicts(folder, paths))) {
      return { ...stop, error: "Merge conflict — worktree preserved for resolution" };
    }
    const commit = await gitRun(folder, ["commit", "--no-edit"]);
    isSettled = commit.code === 0;
    if (isSettled) return null;
    const reason = commit.stderr.trim() || commit.stdout.trim();
    return { ...stop, error: cut(`Could not commit the auto-merged brain files: ${reason}`) };
  } finally {
    if (!isSettled) await failed.abort();
  }
}

function cut(text: string): string {
  return text.slice(0, MAX_ERROR_CHARACTERS);
}
