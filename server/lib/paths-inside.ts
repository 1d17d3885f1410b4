import { dirname, sep } from "node:path";

/**
 * Whether a path is in a folder, or is the folder itself. Only compares the texts, so resolve symlinks first if they
 * matter.
 */
export function isInside(path: string, folder: string): boolean {
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}

/** Returns the folder itself, then all folders above it. */
export function foldersUpwards(folder: string): string[] {
  const above = dirname(folder);
  return above === folder ? [folder] : [folder, ...foldersUpwards(above)];
}
