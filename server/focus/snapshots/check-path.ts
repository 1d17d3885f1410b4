import { lstat } from "node:fs/promises";
import { folderOf, type GitPath, onDisk } from "../git-path.js";

/** "barred": a part of the path exists but isn't a folder. */
export type PathState = "nothing" | "file" | "folder" | "barred";

/**
 * Returns a function that checks what exists at a path in the folder. Doesn't follow symlinks, because their targets
 * belong to other folders. The function caches the parent folders, so create a new one after changing files.
 */
export function createPathCheck(folder: string): (path: GitPath) => Promise<PathState> {
  const ways = new Map<GitPath, Promise<PathState>>();

  async function checkPath(path: GitPath): Promise<PathState> {
    const above = folderOf(path);
    if (above) {
      const way = ways.get(above) ?? checkPath(above);
      ways.set(above, way);
      const found = await way;
      if (found !== "folder") return found === "file" ? "barred" : found;
    }
    const stats = await lstat(onDisk(folder, path)).catch(() => null);
    if (!stats) return "nothing";
    return stats.isDirectory() ? "folder" : "file";
  }

  return checkPath;
}
