/**
 * Checks the name of a file or folder. Refuses spaces at its start or end, because they are usually a mistake and hard
 * to notice later.
 */
export function isValidEntryName(name: string): boolean {
  return name !== "" && name === name.trim() && !/[/\\]/.test(name) && name !== "." && name !== "..";
}

/** Returns the length of a file's name without its extension. A name like ".env" has no extension. */
export function stemLength(name: string): number {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? dot : name.length;
}

/** `folder` is empty for the top folder. */
export function joinPath(folder: string, name: string): string {
  return folder === "" ? name : `${folder}/${name}`;
}

/** Returns a path that the agent is working on: this one, or one inside it. Null if there is none. */
export function findLockedPath(locked: ReadonlySet<string>, path: string): string | null {
  if (locked.has(path)) return path;
  return [...locked].find((other) => other.startsWith(`${path}/`)) ?? null;
}
