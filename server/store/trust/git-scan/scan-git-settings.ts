/*
 * Collects what git would run, and where it would write, for the repository around a folder. The
 * repository is located first. Its own settings and a search for submodule git folders are then
 * read side by side, and their results feed the scans of local remotes, submodules and
 * repositories named in the index. All findings are merged into one sorted `GitPart`. One deadline
 * spans these steps, and the index walk gets the same `search` object, so its completeness is
 * checked again after the walk.
 */
import { join } from "node:path";
import { digestOf } from "../../../lib/digest.js";
import { distinctEntries, trustEntry } from "../entry.js";
import { GIT_CALLS_AT_ONCE, mapInParallel } from "../map-in-parallel.js";
import type { FolderTrustEntry, GitPart } from "../types.js";
import { findModules, type SubmoduleSearch } from "./find-modules.js";
import { pulledPath, pulledWorkTrees, resolveTarget } from "./find-pulled-paths.js";
import {
  chosenWorkTree,
  type GitFindings,
  joinFound,
  nothingFound,
  READ_ON_EVERY_COMMAND,
  type RepositoryToScan,
  scanConfig,
} from "./git-config.js";
import { type GitFolders, shownGitPath } from "./git-folders.js";
import { createIndexLister, type IndexLister } from "./list-index.js";
import { scanLocalRemotes } from "./local-remotes.js";
import { findElsewhere, locateRepository, type Repository } from "./locate-repository.js";
import { walkGitlinks } from "./walk-gitlinks.js";

/**
 * `timedOut` spells out the 10 seconds in its text, so change both together. `buildScan` derives
 * its deadline from this value too.
 */
export const WHOLE_SCAN_MS = 10_000;

/** Finds what git would run in a folder. Null if the folder is in no repository. Throws only if git isn't installed. */
export async function scanGitSettings(folder: string): Promise<GitPart | null> {
  // A moment rather than a duration, so that locating and reading share the 10 seconds instead of
  // getting 10 each.
  const deadline = Date.now() + WHOLE_SCAN_MS;
  const located = await locateRepository(folder, deadline);
  if (!located) return null;
  return "unreadable" in located
    ? located.unreadable
    : scanRepository(located.repository, deadline, createIndexLister(deadline));
}

/**
 * Takes the deadline and the lister from its caller, because `buildScan` hands the same lister to
 * the scan of the agent's settings.
 */
export async function scanRepository(
  repository: Repository,
  deadline: number,
  listIndex: IndexLister,
): Promise<GitPart> {
  const { commonDir, topLevel, hasWorkTree } = repository;
  const shownIn = { commonDir, topLevel };
  const workTrees = pulledWorkTrees(repository);
  // `shownIn` stays that of the outer repository even for nested ones, so their paths are shown
  // relative to the folder that the user asked about.
  const placeOf = (folders: GitFolders, workTree: string | null) => {
    return { ...folders, workTree, shownIn, deadline, workTrees };
  };
  // Past the deadline this yields no findings instead of starting another read. The gap doesn't go
  // unnoticed, because `isLate` below is then true as well.
  const readOther = (folders: GitFolders, workTree: string | null) =>
    Date.now() < deadline
      ? scanOtherRepository(placeOf(folders, workTree), workTrees)
      : Promise.resolve(nothingFound());

  const toScan = placeOf(repository, topLevel);
  const [own, search] = await Promise.all([scanConfig(toScan), findModules(repository, deadline)]);
  // If a link leads back to the repository's own git folder, that is read twice. Duplicate entries are removed below.
  const modules = [...search.gitFolders].map((gitDir) => ({ gitDir, commonDir: gitDir }));
  // `modules` was copied from the search before this point. Git folders that the walk adds to the
  // search are therefore not read here, but by the walk itself through `readOther`.
  const [ofRemotes, ofModules, ofCheckouts] = await Promise.all([
    scanLocalRemotes(toScan, own),
    mapInParallel(modules, GIT_CALLS_AT_ONCE, (folders) => readOther(folders, null)),
    hasWorkTree && search.isComplete
      ? walkGitlinks(repository, own.trackedHooks, search, deadline, listIndex, readOther)
      : Promise.resolve([]),
  ]);
  const found = [own, ofRemotes, ...ofModules, ...ofCheckouts];
  const entries = found.flatMap((findings) => findings.entries);
  if (repository.workTreeElsewhere) entries.push(writesElsewhere(repository.workTreeElsewhere));
  if (!search.isComplete) entries.push(tooManySubmodules(search, repository));
  // Taken after the last read, so a read that was skipped for lateness also marks the result as
  // failed.
  const isLate = Date.now() >= deadline;
  // Comes after the other entries, because its identity is computed from their ids.
  if (isLate) entries.push(timedOut(entries));
  // `failed` makes `scanFolder` repeat the scan after 30 seconds even if no watched file changed.
  // Too many submodules alone doesn't set it.
  return {
    commonDir,
    topLevel,
    entries: distinctEntries(entries).sort(inShownOrder),
    filterDrivers: namesOf(found, "filterDrivers"),
    configHooks: namesOf(found, "configHooks"),
    watched: found.flatMap((findings) => findings.watched),
    failed: isLate || found.some((findings) => findings.failed),
  };
}

/**
 * Compares by group, then source, then key. Entries equal in all three stay in the order in which
 * they were found.
 */
function inShownOrder(a: FolderTrustEntry, b: FolderTrustEntry): number {
  return a.group.localeCompare(b.group) || a.source.localeCompare(b.source) || a.key.localeCompare(b.key);
}

/**
 * A name used in several repositories appears once: `["b", "a"]` and `["b"]` give `["a", "b"]`.
 */
function namesOf(found: readonly GitFindings[], list: "filterDrivers" | "configHooks"): string[] {
  return [...new Set(found.flatMap((findings) => findings[list]))].sort();
}

/**
 * Finds everything that git would do in a repository inside another one's folder. `area` lists the folders in which its
 * files may be.
 */
export async function scanOtherRepository(
  repository: RepositoryToScan,
  area: readonly string[],
): Promise<GitFindings> {
  // Must finish first, because both scans below work from the settings that it finds.
  const found = await scanConfig(repository);
  const [remotes, entries] = await Promise.all([
    scanLocalRemotes(repository, found),
    findFilesElsewhere(repository, found, area),
  ]);
  // `settings` is set last, so the result carries this repository's own settings whatever the
  // merge yields.
  return { ...joinFound([found, remotes, { ...nothingFound(), entries }]), settings: found.settings };
}

async function findFilesElsewhere(
  { gitDir, commonDir, shownIn }: RepositoryToScan,
  { settings }: GitFindings,
  area: readonly string[],
): Promise<FolderTrustEntry[]> {
  const chosen = chosenWorkTree(settings, commonDir);
  if (chosen === null) return [];
  const workTree = await resolveTarget(chosen);
  // The lookup on disk runs only if `pulledPath` finds no match in `area`.
  if (pulledPath(workTree, area) || (await findElsewhere(workTree, gitDir)) === null) return [];
  return [
    writesElsewhere(workTree, shownGitPath(join(commonDir, "config"), shownIn.commonDir, shownIn.topLevel)),
  ];
}

/**
 * Reports a work tree in another folder. A checkout could write a start file into the user's home folder, which is as
 * dangerous as running a program.
 */
function writesElsewhere(workTree: string, source = ".git/config"): FolderTrustEntry {
  // The default source suits the scanned repository itself. For a nested one, `findFilesElsewhere`
  // passes the path of that repository's config.
  return trustEntry({
    group: "git-settings",
    key: "core.worktree",
    value: workTree,
    source,
    when: "chooses where files are written",
  });
}

function tooManySubmodules(search: SubmoduleSearch, { commonDir, topLevel }: Repository): FolderTrustEntry {
  // The text below is the same for every repository, so the identity is a digest of the folders
  // looked through. Sorting them keeps the digest independent of the search order.
  const shown = search.lookedThrough.map((path) => shownGitPath(path, commonDir, topLevel));
  return trustEntry({
    group: "git-settings",
    key: "(too many submodules)",
    value:
      "The scan reads at most 64 submodule and embedded repository git folders, looking through at most 2048 " +
      "folders, 8 deep, and stopped there. Git may read the rest.",
    source: ".git/modules",
    when: "git reads them on commands that recurse into submodules",
    identity: digestOf(shown.sort().join("\n")),
  });
}

function timedOut(entries: readonly FolderTrustEntry[]): FolderTrustEntry {
  // `map` makes a new array, so the sort below doesn't reorder the caller's entries. A timeout
  // after other findings gets another digest.
  const ids = entries.map((entry) => entry.id);
  return trustEntry({
    group: "git-settings",
    key: "(scan timed out)",
    value:
      "The scan stopped after 10 seconds, before it read all of this repository's settings. Git may read the rest.",
    source: ".git",
    when: READ_ON_EVERY_COMMAND,
    identity: digestOf(ids.sort().join("\n")),
  });
}
