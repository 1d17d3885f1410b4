import { ignoredFilesOf } from "../git/ignored-files.js";
import { holdsWorkOf } from "../git/landed-work.js";
import { type RefState, readRefs } from "../git/read-refs.js";
import { checkedOutBranch, isAncestor } from "../git/refs.js";
import { heldLock } from "../git/run-past-lock.js";
import { describeUnfinished, unfinishedIn, wayOutOf } from "../git/unfinished.js";
import { restoreTrackedFiles } from "../worktrees/exclude.js";
import { baseMergeMessage } from "./base-merge.js";
import {
  type Carry,
  ensureLocalBase,
  type FastForwardResult,
  fastForwardLand,
  moveForward,
  syncBaseWithRemote,
} from "./fast-forward.js";
import { findNewCommits, flushCommits } from "./flush-commits.js";
import { commitMerge, mergeCommits } from "./merge-commits.js";
import { mergeBaseIntoBranch } from "./merge-into-branch.js";
import type { Stop } from "./results.js";
import { KEEP_OPEN_EDITS, tryMerge } from "./try-merge.js";

const MAX_ERROR_CHARACTERS = 400;

/** A card's worktree that is being merged. */
export interface Task {
  repo: string;
  worktree: string;
  taskId: string;
  branch: string;
}

/** What is known about a base before taking the repository's lock. */
export interface Base {
  name: string;
  /** The remote that the base is synced with. */
  remote: string | null;
  /** Whether the base was just fetched successfully. */
  isFetched: boolean;
}

export interface BaseMergeOptions {
  syncBase?: boolean;
  carry?: Carry;
  /**
   * Whether to only check if the merge would work. Needed for a card in several repositories, which is merged in all of
   * them or in none.
   */
  isTrial?: boolean;
}

export interface BaseMergeResult {
  /** The card's base; null if the work goes to whatever branch is checked out. */
  base: string | null;
  /** The branch that has the work now, or was meant to get it; null if there is none. */
  landedOn: string | null;
  stop: Stop | null;
  /** Whether the branch already had everything from this card, so that it wasn't moved. */
  isUnmoved: boolean;
}

/** Null: the work was merged. "unmoved": there was nothing to merge. */
type Outcome = Stop | "unmoved" | null;

/**
 * Merges the base into the card's work, and fast-forwards the base to the result. If there is no base, uses the branch
 * that is checked out instead. The caller must hold the repository's lock.
 */
export async function mergeIntoBase(
  task: Task,
  base: Base | null,
  options: BaseMergeOptions,
): Promise<BaseMergeResult> {
  const refs = base && (await readBaseRefs(task, base));
  if (!base || !refs) {
    const landedOn = await checkedOutBranch(task.repo);
    const outcome = landedOn
      ? await mergeIntoCheckedOut(task, landedOn, options)
      : await askForBranch(task, base);
    return { base: null, landedOn, ...splitOutcome(outcome) };
  }
  return {
    base: base.name,
    landedOn: base.name,
    ...splitOutcome(await mergeInto(base, refs, task, options)),
  };
}

function splitOutcome(outcome: Outcome): Pick<BaseMergeResult, "stop" | "isUnmoved"> {
  return outcome === "unmoved" ? { stop: null, isUnmoved: true } : { stop: outcome, isUnmoved: false };
}

/**
 * Asks the user to check out a branch first. Work that is merged into a detached HEAD would be lost with the next
 * switch to a branch.
 */
async function askForBranch({ repo, branch }: Task, base: Base | null): Promise<Stop> {
  const why = base ? `The base branch '${base.name}' is gone` : "The card has no base";
  const isRebasing = (await unfinishedIn(repo)) === "rebase";
  const error = isRebasing
    ? `${why}, and the work of '${branch}' can't go to ${repo} during a rebase. ${wayOutOf("rebase")}`
    : `${why}, and ${repo} is on no branch. Switch it to the branch that is to get the work of '${branch}'.`;
  return notReady(error);
}

function notReady(error: string): Stop {
  return { reason: "checkoutNotReady", error };
}

/** All refs that the following steps need. They are read at once, because every call of git starts a process. */
interface Refs {
  base: RefState;
  /** The base's remote-tracking branch. */
  copy?: RefState;
  task?: RefState;
}

/** Reads the refs, and creates the local base if it only exists on its remote. Null if it exists nowhere. */
async function readBaseRefs({ repo, branch }: Task, { name, remote }: Base): Promise<Refs | null> {
  const names = [`refs/heads/${name}`, trackingRefOf({ name, remote }), `refs/heads/${branch}`] as const;
  let refs = await readRefs(repo, names);
  if (!refs.has(names[0]) && (await ensureLocalBase(repo, name, remote))) refs = await readRefs(repo, names);
  const [base, copy, task] = names.map((ref) => refs.get(ref));
  return base ? { base, copy, task } : null;
}

export function trackingRefOf({ name, remote }: Pick<Base, "name" | "remote">): string {
  return `refs/remotes/${remote}/${name}`;
}

async function mergeInto(
  wanted: Base,
  known: Refs,
  task: Task,
  { syncBase = true, carry, isTrial = false }: BaseMergeOptions,
): Promise<Outcome> {
  const { repo, worktree, branch } = task;
  const { name, remote } = wanted;
  let refs: Refs | null = known;
  if (wanted.isFetched && refs.copy?.commit !== refs.base.commit) {
    const sync = await syncBaseWithRemote(repo, name, remote, { skipFetch: true, carry });
    if (sync.state === "checkoutNotReady") return notReady(sync.error);
    if (
      sync.state === "diverged" &&
      !(await isAncestor(repo, trackingRefOf(wanted), `refs/heads/${branch}`)) &&
      !(await mergeBaseIntoBranch(repo, name, trackingRefOf(wanted))).merged
    ) {
      return { reason: "baseDiverged", error: sync.error };
    }
    refs = await readBaseRefs(task, wanted);
  }
  if (isTrial && !refs?.task) return null;
  if (!refs?.task) return stopOf(name, await fastForwardLand(repo, name, branch));

  const { base, copy, task: tip } = refs;
  if (base.tree === tip.tree) return "unmoved";
  if (!syncBase && copy && (await holdsWorkOf(repo, copy.commit, tip.commit))) return "unmoved";
  let next = tip.commit;
  const added = await findNewCommits(repo, next, base.commit);
  if (added.objects.length === 0) return "unmoved";
  if (!added.forks.includes(base.commit)) {
    // If the two have no commit in common, let the agent combine them: git refuses to merge them, and only the agent
    // knows which of its commits are new.
    const isUnrelated = added.forks.length === 0;
    const merged = isUnrelated ? { files: [] } : await mergeCommits(worktree, next, base.commit);
    if ("files" in merged) {
      // The agent is going to merge the two by hand. Restore the repository's files that this program has replaced,
      // otherwise git would refuse the merge.
      await restoreTrackedFiles(worktree, base.commit);
      const error = "Merge conflict — worktree preserved for resolution";
      return { reason: "conflict", files: merged.files, error, ...(isUnrelated && { isUnrelated }) };
    }
    // The base has moved since the card started. It may already contain the card's work, for example as a squashed
    // commit.
    if (merged.tree === base.tree) return "unmoved";
    const message = baseMergeMessage(name, branch);
    next = await commitMerge(worktree, merged, [next, base.commit], message);
  }
  if (isTrial) return null;
  await flushCommits(repo, added);
  const move = { base: name, before: base, ref: branch, commit: next, carry };
  return stopOf(name, await moveForward(repo, move));
}

function stopOf(base: string, landing: FastForwardResult): Stop | null {
  if (landing.landed) return null;
  const { landed: _, ...stop } = landing;
  return stop.reason === "checkoutBlocked" ? { ...stop, base } : stop;
}

/**
 * Merges the work of a card without a base into the branch that is checked out. That branch is only fast-forwarded,
 * because git could overwrite ignored files in any other merge, and those exist nowhere else.
 */
async function mergeIntoCheckedOut(task: Task, name: string, options: BaseMergeOptions): Promise<Outcome> {
  const base = { name, remote: null, isFetched: false };
  const refs = await readBaseRefs(task, base);
  if (refs) return mergeInto(base, refs, task, options);
  return options.isTrial ? null : beginBranch(task, name);
}

/** Merges the work into a branch that has no commits yet. Returns why that failed. Null if it didn't. */
async function beginBranch({ repo, branch }: Task, name: string): Promise<Stop | null> {
  const held = await describeUnfinished(repo, name, repo);
  if (held) return notReady(held);
  const ref = `refs/heads/${branch}`;
  const ignored = await ignoredFilesOf(repo, ref);
  if (ignored.length > 0) {
    const error = `Ignored files would be overwritten: ${ignored.join(", ")}`;
    return {
      reason: "checkoutBlocked",
      error,
      base: name,
      checkout: repo,
      files: ignored,
      clashing: ignored,
    };
  }
  const failed = await tryMerge(repo, ref, KEEP_OPEN_EDITS);
  if (!failed) return null;
  await failed.abort();
  const error = (failed.output || failed.error.message).slice(0, MAX_ERROR_CHARACTERS);
  return (await heldLock(failed.output)) ?? { reason: "failed", error };
}
