import { counted } from "./counted.js";
import { shellWord } from "./shell-word.js";

/** Where a completed card's work was merged in one repository. */
export interface MergedWork {
  branch: string;
  /**
   * Why the branch didn't move, if it didn't: "empty" if the card changed nothing, "known" if the branch already had
   * all of its work.
   */
  unmoved?: "empty" | "known";
  /** The address of the pull request, if the host has merged the work with one. */
  request?: string;
  /** How the branch differs from its remote-tracking branch, if it therefore couldn't be fast-forwarded. */
  drift?: BranchDrift;
  /** The card's base, if it no longer existed and `branch` was used instead. */
  goneBase?: string;
  /** The repository's name, if the project has several. */
  repo?: string;
}

/** Commits that a local branch has and the team's branch lacks. */
export interface BranchDrift {
  /** The team's branch, such as "origin/main". */
  theirs: string;
  commits: number;
  /** Where the branch is checked out, or else the repository's folder. */
  folder: string;
  isCheckedOut: boolean;
  /** A free name for a branch that keeps the local commits. */
  before: string;
}

export function describeMerge(merged: readonly MergedWork[], { isUnpushed = false } = {}): string {
  const arrived = merged.filter(({ unmoved }) => !unmoved);
  const requests = [...new Set(merged.flatMap(({ request }) => request ?? []))];
  const areMerged = `${requests.join(" and ")} ${requests.length === 1 ? "is" : "are"} merged`;
  if (arrived.length > 0) {
    const rest = requests.length > 0 ? ` ${areMerged} already.` : "";
    return `Merged into ${branchesOf(arrived)}${isUnpushed ? ", not pushed" : ""}.${rest}`;
  }
  if (requests.length > 0) return `Nothing to merge: ${areMerged}.`;
  const known = merged.filter(({ unmoved }) => unmoved === "known");
  if (known.length > 0)
    return `Nothing to merge: all of this card's work is on ${branchesOf(known)} already.`;
  return merged.length > 0 ? "Nothing to merge: this card changed no file." : "";
}

function branchesOf(merged: readonly MergedWork[]): string {
  return [...new Set(merged.map(({ branch }) => branch))].join(" and ");
}

/**
 * Explains how to reset a local branch to the team's. The program never does that by itself. Empty if no branch needs
 * it.
 */
export function describeDrift(merged: readonly MergedWork[]): string {
  return merged
    .flatMap(({ branch, drift }) => {
      if (!drift) return [];
      const { theirs, commits, folder, isCheckedOut } = drift;
      const [own, wanted, before] = [branch, theirs, drift.before].map(shellWord);
      // Don't use `git reset`, because it would overwrite files that git ignores.
      const take = isCheckedOut ? "checkout --no-overwrite-ignore -B" : "branch --force";
      const command = `git branch ${before} ${own} && git ${take} ${own} ${wanted}`;
      const haveLanded =
        commits === 1 ? "it has landed by a pull request" : "they have all landed by pull requests";
      return [
        `'${branch}' here has ${counted(commits, "commit")} that '${theirs}' lacks. If ${haveLanded}, take the team's: ` +
          `run \`${command}\` in ${folder}.`,
      ];
    })
    .join(" ");
}

/** Says which work was merged into another branch because its base no longer exists. Empty if there is none. */
export function describeGoneBases(merged: readonly MergedWork[]): string {
  return merged
    .filter(({ goneBase, unmoved }) => goneBase && !unmoved)
    .map(({ branch, goneBase, repo }) => {
      const location = repo ? ` in ${repo}` : "";
      return `The base branch '${goneBase}' is gone, so the work is on '${branch}'${location}.`;
    })
    .join(" ");
}
