import type { Dirent } from "node:fs";
import { readdir, readlink, realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { isInside } from "../../../lib/paths-inside.js";
import { trustEntry } from "../entry.js";
import { FILES_AT_ONCE, mapInParallel } from "../map-in-parallel.js";
import type { FolderTrustEntry } from "../types.js";
import { type WatchedFile, watchLink } from "../watched-file.js";
import type { GitFolders } from "./git-folders.js";

/**
 * Folders in which links don't matter: git writes only its own format into `objects`, and hooks are scanned separately.
 */
const ONLY_READ = new Set(["objects", "hooks"]);
const MODULES = "modules";

/**
 * The files and folders that common git commands write. If one of them becomes a link later, the folder must be scanned
 * again.
 */
const OFTEN_WRITTEN = [
  ...["FETCH_HEAD", "ORIG_HEAD", "COMMIT_EDITMSG", "MERGE_MSG", "HEAD", "index", "packed-refs", "config"],
  ...["logs", "logs/HEAD", "logs/refs", "logs/refs/heads", "refs", "refs/heads", "refs/remotes"],
  ...["info", "info/exclude", "worktrees"],
];

/**
 * Finds links in a git folder through which git would write somewhere else. In this way, a repository could write text
 * of its choice into one of the user's start files.
 */
export async function findLinksOut(
  { gitDir, commonDir }: GitFolders,
  shown: (path: string) => string,
): Promise<{ entries: FolderTrustEntry[]; watched: WatchedFile[] }> {
  const roots = isInside(gitDir, commonDir) ? [commonDir] : [commonDir, gitDir];
  const watched = [...new Set([commonDir, gitDir])].flatMap((root) =>
    OFTEN_WRITTEN.map((name) => watchLink(join(root, name))),
  );
  const links = (await Promise.all(roots.map(linksIn))).flat().sort();
  const targets = await mapInParallel(links, FILES_AT_ONCE, targetOf);
  const entries = links.flatMap((link, index) => {
    const target = targets[index] ?? "";
    if (roots.some((root) => isInside(target, root))) return [];
    return trustEntry({
      group: "git-settings",
      key: `link ${basename(link)}`,
      value: target,
      source: shown(link),
      when: "git writes to this place outside its own folder",
      isRare: true,
    });
  });
  return { entries, watched };
}

async function linksIn(gitFolder: string): Promise<string[]> {
  const links: string[] = [];
  // Read all folders of a level in parallel, because there can be many: one for each part of a branch's name.
  let folders = [gitFolder];
  while (folders.length > 0) {
    const inside = await mapInParallel(folders, FILES_AT_ONCE, async (folder) => {
      const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []);
      const modules = join(gitFolder, MODULES);
      const isModules = folder !== modules && isInside(folder, modules);
      // Skip the git folder of a submodule, because it is scanned separately.
      if (isModules && entries.some(({ name }) => name === "HEAD" || name === "config")) return [];
      for (const entry of entries) if (entry.isSymbolicLink()) links.push(join(folder, entry.name));
      return entries
        .filter((entry) => entry.isDirectory() && !(folder === gitFolder && ONLY_READ.has(entry.name)))
        .map((entry) => join(folder, entry.name));
    });
    folders = inside.flat();
  }
  return links.filter((link) => !(dirname(link) === gitFolder && ONLY_READ.has(basename(link))));
}

/** Returns where a link leads, even if nothing is there yet, because git would create the file there. */
async function targetOf(link: string): Promise<string> {
  try {
    return await realpath(link);
  } catch {
    const target = resolve(dirname(link), await readlink(link).catch(() => "."));
    const folder = await realpath(dirname(target)).catch(() => dirname(target));
    return join(folder, basename(target));
  }
}
