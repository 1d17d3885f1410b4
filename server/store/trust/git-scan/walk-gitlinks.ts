/*
 * Follows the repositories named in an index, one level of nesting at a time. For each work tree
 * of a level, it lists the gitlinks, resolves them to git folders, has the unknown ones read by
 * the caller's callback, and queues the checkouts for the next level. The shared `search` carries
 * the known git folders and the limits over from the earlier module search. Problems with an index
 * become entries among the findings, and findings made before an early stop are kept.
 */
import { realpath } from "node:fs/promises";
import { join } from "node:path";
import { shortReason, trustEntry } from "../entry.js";
import { FILES_AT_ONCE, GIT_CALLS_AT_ONCE, mapInParallel } from "../map-in-parallel.js";
import { isIrregular } from "../regular-file.js";
import type { FolderTrustEntry } from "../types.js";
import { watchGitlinks, watchPresence } from "../watched-file.js";
import { addGitFolder, countFolder, type SubmoduleSearch } from "./find-modules.js";
import { type GitFindings, nothingFound, READ_ON_EVERY_COMMAND } from "./git-config.js";
import { type GitFolders, resolveGitEntry, shownGitPath } from "./git-folders.js";
import { gitlinkPaths } from "./index-listing.js";
import type { IndexLister } from "./list-index.js";
import type { Repository } from "./locate-repository.js";

/**
 * A checkout whose index is still to be listed.
 */
interface WorkTree {
  folder: string;
  /**
   * The index lies here and not in the common folder, because each linked work tree has an index
   * of its own.
   */
  gitDir: string;
  /**
   * Filled only for the outermost work tree; nested ones get an empty list.
   */
  trackedHooks: readonly string[];
}

/**
 * Scans the repositories that the index of a work tree names, and those inside them. Their git folders may be in the
 * work tree, where a search below `.git` doesn't find them.
 */
export async function walkGitlinks(
  { gitDir, topLevel, commonDir }: Repository,
  trackedHooks: readonly string[],
  search: SubmoduleSearch,
  deadline: number,
  listIndex: IndexLister,
  readGitFolder: (folders: GitFolders, workTree: string) => Promise<GitFindings>,
): Promise<GitFindings[]> {
  const shown = (path: string) => shownGitPath(path, commonDir, topLevel);
  const findings: GitFindings[] = [];
  // Holds the work trees already queued. Without it, a link that leads back to an outer folder
  // would be followed again at each level.
  const listed = new Set([topLevel]);
  let level: WorkTree[] = [{ folder: topLevel, gitDir, trackedHooks }];
  // Ends when no checkout is left, a limit is hit or time runs out. `scanRepository` reports the
  // last two.
  while (level.length > 0 && search.isComplete && Date.now() < deadline) {
    const lists = await mapInParallel(level, GIT_CALLS_AT_ONCE, (tree) =>
      listGitlinks(tree, shown, listIndex),
    );
    findings.push(...lists.map((list) => list.findings));

    // Paths that `countFolder` turns down are dropped here, before anything in them is accessed.
    const paths = lists.flatMap((list) => list.paths).filter((path) => countFolder(search, path));
    const checkedOut = await mapInParallel(paths, FILES_AT_ONCE, resolveCheckout);
    // Keeps the record even for a path without a `.git`, which the loop below skips, so that a
    // later checkout there can be noticed.
    findings.push({ ...nothingFound(), watched: checkedOut.map(({ presence }) => presence) });
    level = [];
    const toRead: { folders: GitFolders; folder: string }[] = [];
    for (const { folder, folders } of checkedOut) {
      if (!folders) continue;
      const isKnown = search.gitFolders.has(folders.gitDir);
      // Reading and listing are decided separately. A submodule whose git folder was already found
      // in `.git/modules` isn't read again, but its work tree still goes into the next level,
      // because its index may name more repositories.
      if (!isKnown && addGitFolder(search, folders.gitDir)) toRead.push({ folders, folder });
      if (!listed.has(folder)) level.push({ folder, gitDir: folders.gitDir, trackedHooks: [] });
      listed.add(folder);
    }
    const read = mapInParallel(toRead, GIT_CALLS_AT_ONCE, ({ folders, folder }) =>
      readGitFolder(folders, folder),
    );
    // Waits here, so the deadline check of the next round counts the time that these reads took.
    findings.push(...(await read));
  }
  return findings;
}

async function resolveCheckout(path: string) {
  const presence = await watchPresence(join(path, ".git"));
  const folders = await resolveGitEntry(path);
  // The real path lets `listed` recognise a folder reached by two routes. If it can't be resolved,
  // for example because the folder is missing, the path stays as it is.
  return { presence, folders, folder: await realpath(path).catch(() => path) };
}

async function listGitlinks(
  { folder, gitDir, trackedHooks }: WorkTree,
  shown: (path: string) => string,
  listIndex: IndexLister,
): Promise<{ findings: GitFindings; paths: string[] }> {
  const index = join(gitDir, "index");
  const unreadable = (value: string) => unreadableIndex(value, shown(index));
  // A failure is returned, not thrown, so one bad index doesn't end the walk through its
  // neighbours.
  const fail = (reason: string) => ({
    findings: { ...nothingFound(), entries: [unreadable(reason)], failed: true },
    paths: [],
  });
  // Checked before git is started, because git could wait forever on a named pipe. A missing index
  // isn't irregular and goes on to the listing.
  if (await isIrregular(index)) return fail("the index is not a regular file, so it was not read");

  const listed = await listIndex({ folder, gitDir, workTree: folder });
  const { code, stdout, stderr, watched, gitArgs, gitlinks, leadingOut } = listed;
  if (code !== 0) return fail(shortReason(stderr) || NOT_LISTED);

  const findings = nothingFound();
  const listing = { listing: stdout, gitlinks };
  // The tests expect a newly staged plain file to keep the cached scan, and a newly staged
  // repository to end it.
  findings.watched.push(await watchGitlinks(watched, { top: folder, gitArgs }, listing, trackedHooks));
  if (leadingOut.length > 0) findings.entries.push(pathsLeadingOut(leadingOut, shown(index)));
  const paths = gitlinkPaths(gitlinks);
  // Decoding puts U+FFFD in place of bytes that aren't UTF-8, so such a name no longer matches the
  // folder on disk.
  for (const path of paths.filter((name) => name.includes("\uFFFD"))) {
    findings.entries.push(
      unreadable(`The name of the repository in ${path} is not UTF-8 text, so its settings were not read.`),
    );
  }
  // Gitlinks are relative to their own work tree: `lib/x` in `/r/sub` becomes `/r/sub/lib/x`.
  return { findings, paths: paths.map((path) => join(folder, path)) };
}

export const NOT_LISTED = "git could not list this repository's files";

export function unreadableIndex(value: string, source: string): FolderTrustEntry {
  const when = READ_ON_EVERY_COMMAND;
  return trustEntry({ group: "git-settings", key: "(unreadable index)", value, source, when });
}

/**
 * Reports files outside the repository that its index names. A commit and a push would publish their content, and a
 * checkout would overwrite them.
 */
export function pathsLeadingOut(names: readonly string[], source: string): FolderTrustEntry {
  return trustEntry({
    group: "git-settings",
    key: "files outside the folder",
    value: names.join("\n"),
    source,
    when: "git reads and writes them as if they were the folder's own",
    isRare: true,
  });
}
