import { branchForWorktree } from "../../../common/worktree-label.js";

/** By its full name a base would stand in the message as git knows it, and not as people do. */
export function baseMergeMessage(base: string, branch: string): string {
  return `Merge branch '${base}' into ${branch}`;
}

const INTO_CARD = `' into ${branchForWorktree("")}`;

/**
 * Whether a commit has brought a base into a card's branch. What such a merge brings to the base is what its second
 * parent lacks: the first one is the card itself.
 */
export function isBaseMerge(subject: string): boolean {
  return subject.startsWith("Merge branch '") && subject.includes(INTO_CARD);
}
