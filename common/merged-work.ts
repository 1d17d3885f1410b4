import { counted } from "./counted.js";
import { shellWord } from "./shell-word.js";

/** Where a completed card's work went in one repository. */
export interface MergedWork {
  branch: string;
  /** The branch stayed where it was: the card had changed nothing, or all of its work was there already. */
  unmoved?: "empty" | "known";
  /** The address of the request by which the host merged it. */
  request?: string;
  /** Set when the branch could not follow its remote's copy, since both have moved. */
  drift?: BranchDrift;
  /** The card's base, when it was gone and the branch took its place. */
  goneBase?: string;
  /** The repository's name in a project that has several. */
  repo?: string;
}

/** Commits of a branch here that the team's own lacks. */
export interface BranchDrift {
  /** The team's, such as "origin/main". */
  theirs: string;
  commits: number;
  /** Where the branch is checked out, or the repository's folder. */
  folder: string;
  isCheckedOut: boolean;
  /** The name of a branch that isn't there yet, for what this one was. */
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

/** Tells how a branch here gets back to the team's, which the program never does by itself; empty when none has to. */
export function describeDrift(merged: readonly MergedWork[]): string {
  return merged
    .flatMap(({ branch, drift }) => {
      if (!drift) return [];
      const { theirs, commits, folder, isCheckedOut } = drift;
      const [own, wanted, before] = [branch, theirs, drift.before].map(shellWord);
      // A reset would write over files that git ignores.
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

/** Tells of work that arrived elsewhere than it was meant to; empty when there is none. */
export function describeGoneBases(merged: readonly MergedWork[]): string {
  return merged
    .filter(({ goneBase, unmoved }) => goneBase && !unmoved)
    .map(({ branch, goneBase, repo }) => {
      const place = repo ? ` in ${repo}` : "";
      return `The base branch '${goneBase}' is gone, so the work is on '${branch}'${place}.`;
    })
    .join(" ");
}
