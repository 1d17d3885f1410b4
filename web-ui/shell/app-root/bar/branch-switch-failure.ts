import { taskIdFromLabel } from "../../../../common/worktree-label.js";

/** The notice that the bar shows after the user has tried to switch the branch. */
export interface BranchNotice {
  message: string;
  /** Whether the branch was switched. The notice then only says where the user's changes were stashed. */
  isSwitched?: true;
  /** The id of the card whose worktree has the requested branch checked out. */
  heldByTask?: string;
  /** The requested branch, if local changes prevent the switch. */
  blockedBranch?: string;
  /**
   * The branch that was checked out when the switch was refused. Missing until the folder's status has been read again.
   */
  refusedOn?: string | null;
}

export const STASHED =
  "Your prior working changes are stashed — recover with `git stash pop` in the project repo.";

/**
 * Checks whether a refusal no longer applies according to the folder's latest status: the branch was switched
 * elsewhere, or no changes are in the way any more. A notice that says where the user's changes were stashed always
 * stays.
 */
export function isNoticeOutdated(
  { message, blockedBranch, refusedOn }: BranchNotice,
  { branch, changedFiles }: { branch: string | null; changedFiles: number },
): boolean {
  if (refusedOn === undefined || message.trimEnd().endsWith(STASHED)) return false;
  return branch !== refusedOn || (blockedBranch !== undefined && changedFiles === 0);
}

const HELD = /already used by worktree at '([^']*)'/;
const IN_THE_WAY =
  /your local changes to the following files would be overwritten|untracked working tree files would be overwritten/i;
/** Recognizes the worktree of a card by its name. Those of Focus, and those that users created by hand, have other names. */
const CARD_ID = /^[0-9a-f]{5,}$/i;

export function branchSwitchFailure(message: string, branch: string): BranchNotice {
  // The changes are already stashed. Keep the whole message, because it says where they are, and don't offer to stash
  // again.
  if (message.trimEnd().endsWith(STASHED)) return { message };
  const held = HELD.exec(message);
  if (held) {
    const worktree = held[1] ?? "";
    const task = taskIdFromLabel(worktree);
    if (!CARD_ID.test(task)) return { message: `Can't switch — branch held by the worktree ${worktree}` };
    return {
      message: `Can't switch — branch held by task ${task}. Complete or trash it first.`,
      heldByTask: task,
    };
  }
  if (IN_THE_WAY.test(message)) {
    return {
      message: "Can't switch — your working tree has uncommitted changes that would be overwritten.",
      blockedBranch: branch,
    };
  }
  return { message };
}
