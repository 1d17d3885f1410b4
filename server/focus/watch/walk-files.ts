import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { HEAVY_FOLDER_NAMES } from "../../../common/focus/snapshots.js";

/** Paths relative to a folder, with "/" between their parts. */
export interface FileList {
  paths: string[];
  /** There are more than were taken. */
  truncated: boolean;
}

const heavy: ReadonlySet<string> = new Set(HEAVY_FOLDER_NAMES);
const byName = new Intl.Collator("en").compare;

/** All files below a folder, those near its top first. Links are listed and not followed. */
export async function walkFiles(folder: string, cap: number): Promise<FileList> {
  const paths: string[] = [];
  const folders = [""];
  for (const current of folders) {
    const entries = await readdir(join(folder, current), { withFileTypes: true }).catch(() => []);
    for (const entry of entries.sort((a, b) => byName(a.name, b.name))) {
      const path = current ? `${current}/${entry.name}` : entry.name;
      if (entry.isDirectory()) {
        if (!heavy.has(entry.name)) folders.push(path);
      } else if (entry.isFile() || entry.isSymbolicLink()) {
        if (paths.length >= cap) return { paths, truncated: true };
        paths.push(path);
      }
    }
  }
  return { paths, truncated: false };
}
