import { lstat } from "node:fs/promises";
import { folderOf, type GitPath, onDisk } from "../git-path.js";

/** "barred": a part of the way is there and is no folder. */
export type Found = "nothing" | "file" | "folder" | "barred";

/**
 * Gives a function that tells what lies at a path below the folder. Links are not followed: what lies behind one
 * belongs to another folder. Each folder on the way is looked at once, so a later state needs a new function.
 */
export function looksInto(folder: string): (path: GitPath) => Promise<Found> {
  const ways = new Map<GitPath, Promise<Found>>();

  async function lookAt(path: GitPath): Promise<Found> {
    const above = folderOf(path);
    if (above) {
      const way = ways.get(above) ?? lookAt(above);
      ways.set(above, way);
      const found = await way;
      if (found !== "folder") return found === "file" ? "barred" : found;
    }
    const stats = await lstat(onDisk(folder, path)).catch(() => null);
    if (!stats) return "nothing";
    return stats.isDirectory() ? "folder" : "file";
  }

  return lookAt;
}
