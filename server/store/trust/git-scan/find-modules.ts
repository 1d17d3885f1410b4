import { readdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import { isRegular } from "../regular-file.js";
import type { GitFolders } from "./git-folders.js";

const MAX_GIT_FOLDERS = 64;
const MAX_FOLDERS = 2_048;
const MAX_DEPTH = 8;

/** The progress of the search for git folders below a repository. */
export interface SubmoduleSearch {
  /** Git folders to read, by their real path. */
  gitFolders: Set<string>;
  /** Every folder that was searched. */
  lookedThrough: string[];
  /** False once a limit was reached. Git may then read more than the scan did. */
  isComplete: boolean;
}

/** Searches for the git folders of submodules. These folders exist even if no submodule is checked out any more. */
export async function findModules(
  { gitDir, commonDir }: GitFolders,
  deadline: number,
): Promise<SubmoduleSearch> {
  const search: SubmoduleSearch = { gitFolders: new Set(), lookedThrough: [], isComplete: true };
  for (const root of new Set([join(commonDir, "modules"), join(gitDir, "modules")])) {
    await searchModules(root, 0, search, deadline);
  }
  return search;
}

async function searchModules(
  folder: string,
  depth: number,
  search: SubmoduleSearch,
  deadline: number,
): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const names = entries.filter((entry) => !entry.isFile()).map((entry) => entry.name);
  for (const name of names.sort()) {
    if (!search.isComplete || Date.now() >= deadline) return;
    const path = join(folder, name);
    if (!countFolder(search, path)) return;
    if ((await isRegular(join(path, "HEAD"))) || (await isRegular(join(path, "config")))) {
      const gitFolder = await realpath(path).catch(() => path);
      if (search.gitFolders.has(gitFolder)) continue;
      if (!addGitFolder(search, gitFolder)) return;
      await searchModules(join(path, "modules"), 0, search, deadline);
    } else if (depth < MAX_DEPTH) {
      await searchModules(path, depth + 1, search, deadline);
    } else {
      search.isComplete = false;
    }
  }
}

/** Counts a searched folder. Returns false if there are too many. */
export function countFolder(search: SubmoduleSearch, path: string): boolean {
  if (search.lookedThrough.length >= MAX_FOLDERS) search.isComplete = false;
  else search.lookedThrough.push(path);
  return search.isComplete;
}

export function addGitFolder(search: SubmoduleSearch, path: string): boolean {
  if (search.gitFolders.size >= MAX_GIT_FOLDERS) search.isComplete = false;
  else search.gitFolders.add(path);
  return search.isComplete;
}
