/** Where a completed card's work went in one repository. */
export interface MergedWork {
  branch: string;
  /** The branch stayed where it was: the card had changed nothing, or all of its work was there already. */
  unmoved?: "empty" | "known";
  /** The card's base, when it was gone and the branch took its place. */
  goneBase?: string;
  /** The repository's name in a project that has several. */
  repo?: string;
}

export function describeMerge(merged: readonly MergedWork[]): string {
  const arrived = merged.filter(({ unmoved }) => !unmoved);
  if (arrived.length > 0) return `Merged into ${branchesOf(arrived)}.`;
  const known = merged.filter(({ unmoved }) => unmoved === "known");
  if (known.length > 0)
    return `Nothing to merge: all of this card's work is on ${branchesOf(known)} already.`;
  return merged.length > 0 ? "Nothing to merge: this card changed no file." : "";
}

function branchesOf(merged: readonly MergedWork[]): string {
  return [...new Set(merged.map(({ branch }) => branch))].join(" and ");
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
