import { lstat, readdir } from "node:fs/promises";
import { join, posix } from "node:path";
import { comparePaths } from "../../../common/focus/compare-paths.js";
import { isMissing } from "../../lib/file-error.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { toFileOpError } from "./read-file.js";
import { resolveInWorkspace } from "./workspace-path.js";

/** What a bare repository has in its top folder. */
const BARE = ["HEAD", "objects", "refs"];

/**
 * Finds the repositories in a folder at any depth, including the folder itself. Ignores worktrees and submodules,
 * because their commits are stored elsewhere.
 */
export async function repositoriesIn(folder: string, path: string): Promise<string[]> {
  const { realRoot, abs, rel } = await resolveInWorkspace(folder, path, { followFinal: false });
  // The page asks this before it deletes the path, and deleting a symlink doesn't delete its target.
  if (!(await lstat(abs)).isDirectory()) return [];
  const found: string[] = [];
  for (let level = [rel]; level.length > 0; ) {
    const below = await mapInParallel(level, FILES_AT_ONCE, async (each) => {
      const entries = await readdir(join(realRoot, each), { withFileTypes: true }).catch((error: unknown) => {
        if (isMissing(error)) return [];
        throw toFileOpError(error);
      });
      const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
      const isBare = BARE.every((name) => entries.some((entry) => entry.name === name));
      if (isBare || folders.includes(".git")) found.push(each);
      return isBare ? [] : folders.filter((name) => name !== ".git").map((name) => posix.join(each, name));
    });
    level = below.flat();
  }
  return found.sort(comparePaths);
}
