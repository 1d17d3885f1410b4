/** Where a completed card's work went in one repository. */
export interface MergedWork {
  branch: string;
  /** The card's base, when it was gone and the branch took its place. */
  goneBase?: string;
  /** The repository's name in a project that has several. */
  repo?: string;
}

export function describeMerge(merged: readonly MergedWork[]): string {
  const branches = new Set(merged.map(({ branch }) => branch));
  return branches.size > 0 ? `Merged into ${[...branches].join(" and ")}.` : "";
}

/** Tells of work that arrived elsewhere than it was meant to; empty when there is none. */
export function describeGoneBases(merged: readonly MergedWork[]): string {
  return merged
    .filter(({ goneBase }) => goneBase)
    .map(({ branch, goneBase, repo }) => {
      const place = repo ? ` in ${repo}` : "";
      return `The base branch '${goneBase}' is gone, so the work is on '${branch}'${place}.`;
    })
    .join(" ");
}
