/** Where the project's code is, or will be, on this machine. */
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
