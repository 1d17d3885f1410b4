import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { HEAVY_FOLDER_NAMES } from "../../../common/focus/snapshots.js";

/** Paths are relative to the folder, with "/" between their parts. */
export interface FileList {
  paths: string[];
  /** There are more files than were asked for. */
  truncated: boolean;
}

const heavy = new Set<string>(HEAVY_FOLDER_NAMES);
export const isHeavy = (name: string) => heavy.has(name);

const byName = new Intl.Collator("en").compare;

/** The files below a folder, those of outer folders first. Links are files, whatever they lead to. */
export async function walkFiles(folder: string, cap: number): Promise<FileList> {
  const paths: string[] = [];
  const folders = [""];
  for (const above of folders) {
    const entries = await readdir(join(folder, above), { withFileTypes: true }).catch(() => []);
    for (const entry of entries.sort((a, b) => byName(a.name, b.name))) {
      // In a worktree it is a file, and no more the user's than the folder elsewhere.
      if (entry.name === ".git") continue;
      const path = above ? `${above}/${entry.name}` : entry.name;
      if (entry.isDirectory()) {
        if (!isHeavy(entry.name)) folders.push(path);
      } else if (entry.isFile() || entry.isSymbolicLink()) {
        if (paths.length === cap) return { paths, truncated: true };
        paths.push(path);
      }
    }
  }
  return { paths, truncated: false };
}
