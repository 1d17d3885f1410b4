/** Which folder the project uses on this machine: an existing one, a new clone, or none. */
export type FilesChoice =
  | { kind: "existing"; path: string; origin: string | null }
  | { kind: "clone"; parent: string }
  | { kind: "browseOnly" };

export type FilesKind = FilesChoice["kind"];

export function withoutEndSlashes(path: string): string {
  return path.replace(/\/+$/, "");
}

export function isSameFolder(a: string, b: string): boolean {
  return withoutEndSlashes(a) === withoutEndSlashes(b);
}

export function folderName(path: string): string {
  return path.split(/[/\\]/).filter(Boolean).at(-1) ?? "";
}
