import { join } from "node:path";
import { foldersUpwards } from "../../../lib/paths-inside.js";
import { asExistence, type WatchedFile, watchPresence } from "../watched-file.js";
import { resolveGitEntry } from "./git-folders.js";

/** What git takes a folder for a repository by, be it called `.git` or not. */
const SIGNS = ["HEAD", "objects", "refs"];

/**
 * Notes by what git will find a repository around a folder, before git is asked. One can come with a pull or while an
 * archive is unpacked, and brings settings of its own. Gives those that count once a git folder was found; null for
 * none.
 */
export async function watchSigns(root: string): Promise<(gitDir: string | null) => Promise<WatchedFile[]>> {
  const levels = await Promise.all(
    foldersUpwards(root).map(async (folder) => {
      const signsIn = (place: string) => Promise.all(SIGNS.map((name) => watchPresence(join(place, name))));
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
      // Of the repository's own files it is enough that they are there: each change of branch writes them anew.
      if (isIn) return [...watched, ...inside.map(asExistence)];
      watched.push(...inside);
      if (folder === gitDir) return [...watched, ...itself.map(asExistence)];
      watched.push(...itself);
    }
    return watched;
  };
}
