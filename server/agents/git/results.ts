import type { MergedWork } from "../../../common/merged-work.js";

/** What a push came to. `error` holds at most 400 characters, for the states that failed. */
export interface PushResult {
  state: "noRemote" | "upToDate" | "pushed" | "denied" | "rejected" | "failed";
  branch: string;
  error?: string;
}

/** The fast-forward of the base's own checkout was refused because of local changes there. */
export interface LandBlocked {
  base: string;
  /** The folder where the base is checked out. */
  checkout: string;
  /** The files that git named. */
  files: string[];
  /** Those of them that could not be carried over. */
  clashing: string[];
  /** Only when a carry was tried and stopped. */
  carryError?: string;
}

/** What merging a card's worktree back came to, exact enough to tell a person what to do next. */
export interface MergeBackResult {
  /** The work is on the base (or, for a design-base card, the worktree was closed). */
  merged: boolean;
  /** The branch that has the work now. */
  landedOn?: string;
  /** Set when that branch stayed where it was. */
  unmoved?: MergedWork["unmoved"];
  /** The card's base, when nobody has it any more and the work went to what the repository has checked out. */
  goneBase?: string;
  conflict: boolean;
  conflictFiles?: string[];
  /** The uncommitted work could not be committed. */
  captureFailed?: boolean;
  baseDiverged?: boolean;
  landBlocked?: LandBlocked;
  /** The base moved after the merge, so the fast-forward was impossible. */
  notFastForward?: boolean;
  /** A person has to finish something in a checkout first, or switch it: `error` says what, where and how. */
  checkoutNotReady?: boolean;
  push?: PushResult;
  worktreeLeftBehind?: boolean;
  /** The files in that worktree that are on no branch, or such a commit, which kept it in place. */
  worktreeFiles?: string[];
  /** What git ignored and only the worktree had: it lies in the card's `conflictsDir` now, by its path there. */
  keptFiles?: string[];
  branchLeftBehind?: boolean;
  /** The reason, for every outcome that is not a clean landing. */
  error?: string;
  branchName: string;
}
