import type { EditsCopy } from "../edits-copy.js";
import type { MergedWork } from "../merged-work.js";

/** The result of a push. `error` has at most 400 characters and is only set if the push failed. */
export interface PushResult {
  state: "noRemote" | "upToDate" | "pushed" | "denied" | "rejected" | "failed";
  branch: string;
  /**
   * The repository's name, if the project has several repositories. If several pushes failed for the same reason, this
   * has the names of all their repositories.
   */
  repo?: string;
  error?: string;
  /** The remote that the branch was pushed to. Absent if that is "origin". */
  remote?: string;
}

/** Files that are on no branch, and the folder that they are in. */
export interface LeftBehind {
  path: string;
  files: string[];
  /** More files that are on no branch, in another folder, such as ignored files of a removed worktree. */
  elsewhere?: LeftBehind;
}

/** Work that was not merged and is only on the card's branch. */
export interface Unlanded {
  branch: string;
  base: string;
}

export interface Completed {
  ok: true;
  /**
   * Where the card's work was merged, or already was. Absent if nothing could be merged, for example because the card
   * has no worktree.
   */
  merged?: MergedWork[];
  push?: PushResult;
  leftBehind?: LeftBehind;
  unlanded?: Unlanded;
  editsCopies?: EditsCopy[];
}

/** The card wasn't completed, because the user has to decide something first. `message` is a complete sentence. */
export type Blocked = { ok: false; message: string } & (
  | {
      blocked: "untrackedFiles";
      files: string[];
      /** The folder that contains the files. */
      workspace: string;
      /** Whether the card is a design. The page then asks in simpler words, because the user may not know git. */
      isDesign?: true;
      /** Whether the card's work was already merged elsewhere, but some of these files have changed since then. */
      isSinceMerge?: true;
    }
  | {
      blocked: "branchMoved";
      /**
       * The commits of the worktrees whose branch must be moved. If the user agrees to that, send them back as the
       * option `repairHeads`.
       */
      heads: Record<string, string>;
    }
  | { blocked: "branchDiverged" | "baseDiverged" }
  /** The card's pull request is still open, and completing the card wouldn't push its work. */
  | { blocked: "requestOpen"; base: string }
  | {
      blocked: "checkoutDirty";
      base: string;
      checkout: string;
      files: string[];
      /** Those of the `files` whose changes can't be kept during a merge. */
      clashing: string[];
    }
);

export type ApproveResult = Completed | Blocked;

/**
 * Work that is left when a card is moved to Done without completing it. Both fields are absent if all work is on its
 * base.
 */
export interface UnmergedWork {
  /** The branch with work that the base lacks. */
  unmergedBranch?: string;
  /** Whether the check for unmerged work failed. There may be some then. */
  isMergeUnknown?: true;
}

/** What was committed and pushed before a card was completed. */
export interface Published {
  /** The number of worktrees that had something to commit. */
  worktrees: number;
  warning: string | null;
}
