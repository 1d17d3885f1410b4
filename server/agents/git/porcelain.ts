const UNMERGED = new Set(["DD", "AU", "UD", "UA", "DU", "AA", "UU"]);

/** The paths that a merge left in conflict, in the text of `git status --porcelain -z`. */
export function unmergedPaths(status: string): string[] {
  const paths: string[] = [];
  const fields = status.split("\0").values();
  for (const field of fields) {
    const code = field.slice(0, 2);
    if (UNMERGED.has(code)) paths.push(field.slice(3));
    // The name before a rename stands in a field of its own.
    if (/[RC]/.test(code)) fields.next();
  }
  return paths;
}
