import type { Card } from "../../../common/records/board.js";
import type { SentWorkFates } from "./sent-work.js";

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
  /** An agent asks, which has no screen: only a card whose own agent has finished is completed then. */
  isByAgent?: boolean;
  /** For a caller who has read the card already. */
  card?: Readonly<Card> | null;
  /** For a caller who has asked what became of the work that was sent up. */
  fates?: SentWorkFates;
  /** For a caller who has handed on what the card's agent learnt. */
  isMemorySynced?: boolean;
}
