import { rmdir, unlink } from "node:fs/promises";
import { isMissing } from "../../lib/file-error.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { folderOf, type GitPath, onDisk } from "../git-path.js";
import { createPathCheck } from "./check-path.js";

const NEVER_IN_A_SNAPSHOT = ["", ".", "..", ".git"];

/**
 * Deletes files that aren't in a snapshot, and the folders that become empty. Returns the paths that couldn't be
 * deleted.
 */
export async function removeAddedFiles(root: string, paths: readonly GitPath[]): Promise<GitPath[]> {
  const checkPath = createPathCheck(root);
  const isGone = await mapInParallel(paths, FILES_AT_ONCE, async (path) => {
    if (path.split("/").some((part) => NEVER_IN_A_SNAPSHOT.includes(part.toLowerCase()))) return false;
    const found = await checkPath(path);
    return found === "file" ? remove(onDisk(root, path)) : found === "nothing";
  });
  await removeEmptyFolders(root, paths.filter((_, at) => isGone[at]).map(folderOf));
  return paths.filter((_, at) => !isGone[at]);
}

async function remove(file: string | Buffer): Promise<boolean> {
  try {
    await unlink(file);
    return true;
  } catch (error) {
    return isMissing(error);
  }
}

/** Deletes empty folders and their empty parents, inner ones first. Keeps the top folder. */
async function removeEmptyFolders(root: string, folders: readonly GitPath[]): Promise<void> {
  const all = new Set<GitPath>();
  for (const folder of folders) {
    for (let each = folder; each && !all.has(each); each = folderOf(each)) all.add(each);
  }
  for (const folder of [...all].sort((a, b) => b.length - a.length)) {
    await rmdir(onDisk(root, folder)).catch(() => undefined);
  }
}
