import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { HEAVY_FOLDER_NAMES } from "../../../common/focus/snapshots.js";

/** The files in a folder. Their paths are relative to the folder, with "/" as separator. */
export interface FileList {
  paths: string[];
  /** Whether there are more files than the limit. */
  truncated: boolean;
}

const heavy = new Set<string>(HEAVY_FOLDER_NAMES);
export const isHeavy = (name: string) => heavy.has(name);

const byName = new Intl.Collator("en").compare;

/** Lists the files in a folder, outer folders first. Symlinks count as files, even if they point to a folder. */
export async function walkFiles(folder: string, cap: number): Promise<FileList> {
  const paths: string[] = [];
  const folders = [""];
  for (const above of folders) {
    const entries = await readdir(join(folder, above), { withFileTypes: true }).catch(() => []);
    for (const entry of entries.sort((a, b) => byName(a.name, b.name))) {
      // Also skip `.git` if it is a file, as it is in a worktree.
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
