import { join } from "node:path";
import { foldersUpwards } from "../../../lib/paths-inside.js";
import { asExistence, type WatchedFile, watchPresence } from "../watched-file.js";
import { resolveGitEntry } from "./git-folders.js";

/** Git treats a folder with these entries as a repository, whatever its name is. */
const SIGNS = ["HEAD", "objects", "refs"];

/**
 * Records where git could find a repository around a folder. Call this before git is asked, because a pull or an
 * unpacked archive can add a repository with settings of its own. Returns a function that selects the relevant records.
 * It takes the git folder, or null if there is none.
 */
export async function watchSigns(root: string): Promise<(gitDir: string | null) => Promise<WatchedFile[]>> {
  const levels = await Promise.all(
    foldersUpwards(root).map(async (folder) => {
      const signsIn = (folder: string) => Promise.all(SIGNS.map((name) => watchPresence(join(folder, name))));
      const entry = join(folder, ".git");
      const [itself, below, inside] = await Promise.all([
        signsIn(folder),
        watchPresence(entry),
        signsIn(entry),
      ]);
      return { folder, itself, below, inside };
    }),
  );
  return async (gitDir) => {
    const watched: WatchedFile[] = [];
    for (const { folder, itself, below, inside } of levels) {
      const isIn = gitDir !== null && (await resolveGitEntry(folder))?.gitDir === gitDir;
      watched.push(below);
      // Only watch whether the repository's own files exist, because each change of branch writes them again.
      if (isIn) return [...watched, ...inside.map(asExistence)];
      watched.push(...inside);
      if (folder === gitDir) return [...watched, ...itself.map(asExistence)];
      watched.push(...itself);
    }
    return watched;
  };
}
