/** For one file or folder. Blanks around a name are mostly a slip, and hard to see later. */
export function isValidEntryName(name: string): boolean {
  return name !== "" && name === name.trim() && !/[/\\]/.test(name) && name !== "." && name !== "..";
}

/** How much of a file's name stands before its ending. A name that begins with its only dot has none. */
export function stemLength(name: string): number {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? dot : name.length;
}

/** The folder is empty for the top. */
export function joinPath(folder: string, name: string): string {
  return folder === "" ? name : `${folder}/${name}`;
}

/** What the agent works on of a file or in a folder; null when there is nothing. */
export function findLockedPath(locked: ReadonlySet<string>, path: string): string | null {
  if (locked.has(path)) return path;
  return [...locked].find((other) => other.startsWith(`${path}/`)) ?? null;
}
