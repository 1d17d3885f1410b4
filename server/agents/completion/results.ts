import type { EditsCopy } from "../../../common/edits-copy.js";
import type { MergedWork } from "../../../common/merged-work.js";
import type { Card } from "../../../common/records/board.js";
import type { PushResult } from "../git/results.js";

/** What a person decided after an earlier try was blocked. */
export interface ApproveOptions {
  /** False leaves the linked Teamwork task where it is. */
  markTeamworkComplete?: boolean;
  /** Takes the local base as it stands, without its remote. */
  skipBaseSync?: boolean;
  /** What becomes of new files that nobody committed. */
  untracked?: "include" | "leave";
  /** Allows moving the card's branch: each worktree's folder and the commit that the person saw it at. */
  repairHeads?: Record<string, string>;
  /** What to do about open edits in the base's own checkout: keep them on top, or leave the work on its branch. */
  dirtyBase?: "carry" | "skip";
  /** For a caller who has read the card already. */
  card?: Readonly<Card> | null;
  /** For a caller who has handed on what the card's agent learnt. */
  isMemorySynced?: boolean;
}

/** Files that are on no branch, and where they are. */
export interface LeftBehind {
  path: string;
  files: string[];
  /** Where more of them are: what git ignored in a worktree that is gone was moved away. */
  elsewhere?: Pick<LeftBehind, "path" | "files">;
}

/** Work that is on its branch only. */
export interface Unlanded {
  branch: string;
  base: string;
}

export interface Completed {
  ok: true;
  /** Where the work went; absent when nothing had to be merged, as for a card without a worktree. */
  merged?: MergedWork[];
  push?: PushResult;
  leftBehind?: LeftBehind;
  unlanded?: Unlanded;
  editsCopies?: EditsCopy[];
}

/** Nothing was closed: a person has to choose first. `message` is a complete sentence. */
export type Blocked = { ok: false; message: string } & (
  | {
      blocked: "untrackedFiles";
      files: string[];
      /** Where they are. */
      workspace: string;
    }
  | {
      blocked: "branchMoved";
      /** What to answer as `repairHeads`. */
      heads: Record<string, string>;
    }
  | { blocked: "branchDiverged" | "baseDiverged" }
  | {
      blocked: "checkoutDirty";
      base: string;
      checkout: string;
      files: string[];
      /** Those of them that can't be carried over. */
      clashing: string[];
    }
);

export type ApproveResult = Completed | Blocked;
