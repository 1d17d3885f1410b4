import { branchForWorktree } from "../../../common/worktree-label.js";

/**
 * The message of a commit that merges a base into a card's branch. Git's own message would contain the full name of the
 * base ("refs/heads/main").
 */
export function baseMergeMessage(base: string, branch: string): string {
  return `Merge branch '${base}' into ${branch}`;
}

const INTO_CARD = `' into ${branchForWorktree("")}`;

/**
 * Whether a commit merged a base into a card's branch. What the card adds to the base is then the difference to the
 * commit's second parent, because the first one is the card's own branch.
 */
export function isBaseMerge(subject: string): boolean {
  return subject.startsWith("Merge branch '") && subject.includes(INTO_CARD);
}
