/**
 * Turns a path as git prints it back into the real name. The quoted text is cut into escapes and
 * plain runs, and each becomes bytes.
 */
const CONTROL_CHARACTERS: Partial<Record<string, number>> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13 };

/** Removes the quotes and escapes that git adds to names with spaces, quotes or non-ASCII characters. */
export function unquoteGitPath(path: string): string {
  if (path.length < 2 || !path.startsWith('"') || !path.endsWith('"')) return path;
  // Decode only after joining: "\303\266" is two bytes, 195 and 182, that form one "ö".
  const pieces = path.slice(1, -1).match(/\\[0-3][0-7]{2}|\\.|[^\\]+/gs) ?? [];
  return new TextDecoder().decode(Uint8Array.from(pieces.flatMap((piece) => [...bytesOf(piece)])));
}

function bytesOf(piece: string): Iterable<number> {
  if (!piece.startsWith("\\")) return new TextEncoder().encode(piece);
  if (piece.length === 4) return [Number.parseInt(piece.slice(1), 8)];
  const letter = piece.slice(1);
  const control = CONTROL_CHARACTERS[letter];
  return control === undefined ? new TextEncoder().encode(letter) : [control];
}
