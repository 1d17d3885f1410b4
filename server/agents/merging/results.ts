import type { PushResult } from "../../../common/completion/results.js";
import type { MergedWork } from "../../../common/merged-work.js";

/**
 * What merging a card's worktree back came to. Whoever tells of it goes through the kinds, and through the reasons of a
 * stop: each of them asks for another next step.
 */
export type MergeBackResult = LandedWork | StoppedMerge;

/** The work is on the base, or was there before. Of a design the worktree was closed, and its branch stays. */
export interface LandedWork extends LeftOver {
  kind: "landed";
  branchName: string;
  /** The branch that has the work now. */
  landedOn?: string;
  /** Set when that branch stayed where it was. */
  unmoved?: MergedWork["unmoved"];
  /** Set when the team had the work already. */
  request?: MergedWork["request"];
  drift?: MergedWork["drift"];
  /** The card's base, when nobody has it any more and the work went to what the repository has checked out. */
  goneBase?: string;
  push?: PushResult;
}

/** What could not be cleared away after a landing. */
export interface LeftOver {
  /** What kept the worktree in place: its files that are on no branch, or the newest commit that did not land. */
  worktreeFiles?: string[];
  branchLeftBehind?: boolean;
}

/** The work did not reach its base. Worktree and base are as they were. */
export type StoppedMerge = Stop & { kind: "stop"; branchName: string };

/** `error` says why, in the program's words or in git's, which can have several lines. */
export type Stop = { error: string } & (
  | {
      reason: "conflict";
      /** Empty if git names none. */
      files: string[];
      /** The branches have no commit in common, as after an amended first commit. */
      isUnrelated?: true;
    }
  /** The uncommitted work could not be committed. */
  | { reason: "commitRefused" }
  /** It names commits of submodules that nobody else could get: `error` says which, and what helps. */
  | { reason: "modulesUnsent" }
  /** Base and remote have both moved. */
  | { reason: "baseDiverged" }
  | ({ reason: "checkoutBlocked" } & BlockedCheckout)
  /** The base moved after the merge, or another git kept its checkout locked: the next try may get through. */
  | { reason: "notFastForward" | "checkoutBusy" }
  /** A person has to finish something in a checkout first, or switch it: `error` says what, where and how. */
  | { reason: "checkoutNotReady" }
  | { reason: "failed" }
);

/** The fast-forward of the base's own checkout was refused because of local changes there. */
export interface BlockedCheckout {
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
