import { taskIdFromLabel } from "../../../../common/worktree-label.js";

/** What stands in the bar after a switch of branch. */
export interface BranchNotice {
  message: string;
  /** The branch was switched all the same. */
  isSwitched?: true;
  /** The card whose worktree holds the wanted branch. */
  heldByTask?: string;
  /** The branch that local changes are in the way of. */
  blockedBranch?: string;
  /** What was checked out when it was refused. Missing until the folder was looked at anew. */
  refusedOn?: string | null;
}

export const STASHED =
  "Your prior working changes are stashed — recover with `git stash pop` in the project repo.";

/**
 * Whether a refusal has become untrue, going by what was read of the folder since: the branch was switched elsewhere, or no
 * changes are in the way any more. What tells where somebody's changes were put stays true.
 */
export function isOver(
  { message, blockedBranch, refusedOn }: BranchNotice,
  { branch, changedFiles }: { branch: string | null; changedFiles: number },
): boolean {
  if (refusedOn === undefined || message.trimEnd().endsWith(STASHED)) return false;
  return branch !== refusedOn || (blockedBranch !== undefined && changedFiles === 0);
}

const HELD = /already used by worktree at '([^']*)'/;
const IN_THE_WAY =
  /your local changes to the following files would be overwritten|untracked working tree files would be overwritten/i;
/** Worktrees that people made by hand have names of their own. */
const CARD_ID = /^[0-9a-f]{5,}$/i;

export function branchSwitchFailure(message: string, branch: string): BranchNotice {
  // The changes are put away already. Who reads another sentence doesn't look for them, and stashes once more.
  if (message.trimEnd().endsWith(STASHED)) return { message };
  const held = HELD.exec(message);
  if (held) {
    const task = taskIdFromLabel(held[1] ?? "");
    if (!CARD_ID.test(task)) {
      return {
        message: "Can't switch — branch held by another worktree. Complete or trash that task first.",
      };
    }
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
