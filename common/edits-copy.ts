/** Copies of open edits that were carried over a landing, where somebody else wrote to their files meanwhile. */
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
