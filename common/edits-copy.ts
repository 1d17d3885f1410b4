/** A copy of the user's uncommitted changes. It is kept if somebody else wrote to the same files during a merge. */
export interface EditsCopy {
  path: string;
  files: string[];
}

export function describeEditsCopies(copies: readonly EditsCopy[]): string {
  return copies
    .map(({ path, files }) => {
      const were = files.length === 1 ? "was" : "were";
      return `${files.join(", ")} ${were} changed while your edits were carried over. A copy of them is in ${path}.`;
    })
    .join(" ");
}
