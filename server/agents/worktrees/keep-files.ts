import { mkdir } from "node:fs/promises";
import { dirname, join, parse } from "node:path";
import { entryExists } from "../../lib/file-there.js";
import { moveAcrossFilesystems } from "./copy-files.js";

/**
 * Moves files and folders out of a folder that is about to be deleted, and returns their new paths. Adds a number to a
 * name if an earlier worktree of the card has left a file with that name. Throws if something can't be moved.
 */
export async function keepFiles(
  folder: string,
  paths: readonly string[],
  target: string,
  nameOf = (path: string) => path,
): Promise<string[]> {
  const kept: string[] = [];
  for (const path of paths) {
    // The sync or the user may have removed the file in the meantime.
    if (!(await entryExists(join(folder, path)))) continue;
    const free = await freeName(target, nameOf(path).replace(/\/$/, ""));
    await mkdir(dirname(join(target, free)), { recursive: true, mode: 0o700 });
    await moveAcrossFilesystems(join(folder, path), join(target, free));
    kept.push(path.endsWith("/") ? `${free}/` : free);
  }
  return kept;
}

export async function freeName(folder: string, path: string): Promise<string> {
  const { dir, name, ext } = parse(path);
  for (let count = 1; ; count++) {
    const free = join(dir, count === 1 ? name + ext : `${name}.${count}${ext}`);
    if (!(await entryExists(join(folder, free)))) return free;
  }
}
