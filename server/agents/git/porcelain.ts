const CONTROL_CHARACTERS: Partial<Record<string, number>> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13 };

/** Undoes the quotes in which git puts names with blanks, quotes or characters beyond ASCII. */
export function unquoteGitPath(path: string): string {
  if (path.length < 2 || !path.startsWith('"') || !path.endsWith('"')) return path;
  const pieces = path.slice(1, -1).match(/\\[0-3][0-7]{2}|\\.|[^\\]+/gs) ?? [];
  return Buffer.concat(pieces.map(bytesOf)).toString("utf8");
}

function bytesOf(piece: string): Buffer {
  if (!piece.startsWith("\\")) return Buffer.from(piece);
  if (piece.length === 4) return Buffer.of(Number.parseInt(piece.slice(1), 8));
  const letter = piece.slice(1);
  const control = CONTROL_CHARACTERS[letter];
  return control === undefined ? Buffer.from(letter) : Buffer.of(control);
}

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
