import { join } from "node:path";
import { type WatchedFile, watchContent } from "../watched-file.js";
import { gitlinkLines, LIST_INDEX, namesLeadingOut } from "./index-listing.js";
import { MAX_INDEX_BYTES, repositoryArgs, runScanGit, type ScanGitResult } from "./run-scan-git.js";

export interface IndexLocation {
  /** Git runs in this folder. It lists only files below it, with relative paths. */
  folder: string;
  gitDir: string;
  workTree: string;
}

export interface ListedIndex extends ScanGitResult {
  /** The state of the index's file before git read it. */
  watched: WatchedFile;
  gitArgs: readonly string[];
  /** The lines of the listing that are for submodules. */
  gitlinks: readonly string[];
  leadingOut: readonly string[];
}

export type IndexLister = (location: IndexLocation) => Promise<ListedIndex>;

/**
 * Returns a function that lists the files in git's indexes, each index only once. Both parts of a scan need the same
 * listings, which can be long.
 */
export function createIndexLister(deadline: number): IndexLister {
  const listings = new Map<string, Promise<ListedIndex>>();
  return (location) => {
    const key = JSON.stringify([location.folder, location.gitDir, location.workTree]);
    const listing = listings.get(key) ?? listIndex(location, deadline);
    listings.set(key, listing);
    return listing;
  };
}

async function listIndex(
  { folder, gitDir, workTree }: IndexLocation,
  deadline: number,
): Promise<ListedIndex> {
  const watched = await watchContent(join(gitDir, "index"));
  const gitArgs = repositoryArgs(gitDir, workTree);
  const options = { deadline, maxBytes: MAX_INDEX_BYTES };
  const result = await runScanGit(folder, [...gitArgs, ...LIST_INDEX], options);
  const gitlinks = await gitlinkLines(result.stdout);
  return { ...result, watched, gitArgs, gitlinks, leadingOut: await namesLeadingOut(result.stdout) };
}
