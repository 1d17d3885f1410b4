/*
 * Finds the git folders of nested repositories in two ways. One searches the `modules` folders on
 * disk; the other starts at a work tree, lists the gitlinks in its index, resolves each checkout
 * and continues into it, level by level. Both fill the same kind of search state, so when they
 * share one, its limits apply to the sum and a git folder already found is not read again. The
 * settings of a newly found git folder are read by a callback, while problems with an index become
 * entries in the findings.
 */
import { readdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import { shortReason, trustEntry } from "../entry.js";
import { isIrregular, isRegular } from "../regular-file.js";
import { FILES_AT_ONCE, GIT_CALLS_AT_ONCE, mapSideBySide } from "../side-by-side.js";
import { watchContent, watchGitlinks, watchPresence } from "../watched-file.js";
import { type GitFindings, READ_ON_EVERY_COMMAND } from "./git-config.js";
import { type GitFolders, isInside, resolveGitEntry, shownGitPath } from "./git-folders.js";
import { gitlinkPaths, LIST_INDEX } from "./index-listing.js";
import type { Repository } from "./locate-repository.js";
import { MAX_INDEX_BYTES, repositoryArgs, runScanGit } from "./run-scan-git.js";

const MAX_GIT_FOLDERS = 64;
const MAX_FOLDERS = 2_048;
const MAX_DEPTH = 8;

/** How far the search for git folders below a repository has come. */
export interface SubmoduleSearch {
  /** Git folders to read, by their real path. */
  gitFolders: Set<string>;
  /** Every folder that was looked through. */
  lookedThrough: string[];
  /** False once a bound was hit: git may then read more than the scan did. */
  isComplete: boolean;
}

/** Looks for the git folders of submodules, which stay behind even where no submodule is checked out. */
export async function findModules(
  { gitDir, commonDir }: GitFolders,
  deadline: number,
): Promise<SubmoduleSearch> {
  const search: SubmoduleSearch = { gitFolders: new Set(), lookedThrough: [], isComplete: true };
  // In a main work tree both folders are the same, so the set leaves one root. A linked work tree
  // has its own git folder, and both roots are searched.
  for (const root of new Set([join(commonDir, "modules"), join(gitDir, "modules")])) {
    await searchModules(root, 0, search, deadline);
  }
  return search;
}

/**
 * Either a regular `HEAD` or a regular `config` is enough to count as a git folder. Any other
 * folder may be part of a submodule's name: for `libs/ui`, `modules/libs` has neither file, so the
 * search enters it at depth 1 and finds `ui` there.
 */
async function searchModules(
  folder: string,
  depth: number,
  search: SubmoduleSearch,
  deadline: number,
): Promise<void> {
  // A folder that is missing or can't be read counts as empty, which is normal where there are no
  // submodules.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  // Links must stay in, because an entry describes the link itself and not the folder it leads to.
  const names = entries.filter((entry) => !entry.isFile()).map((entry) => entry.name);
  for (const name of names.sort()) {
    if (!search.isComplete || Date.now() >= deadline) return;
    const path = join(folder, name);
    if (!countFolder(search, path)) return;
    if ((await isRegular(join(path, "HEAD"))) || (await isRegular(join(path, "config")))) {
      // The real path makes a git folder count once even if several links lead to it, and ends a
      // circle of links that returns to it.
      const gitFolder = await realpath(path).catch(() => path);
      if (search.gitFolders.has(gitFolder)) continue;
      if (!takeGitFolder(search, gitFolder)) return;
      // Submodules of a submodule lie in its own `modules`, so the depth starts again at 0.
      await searchModules(join(path, "modules"), 0, search, deadline);
    } else if (depth < MAX_DEPTH) {
      await searchModules(path, depth + 1, search, deadline);
    } else {
      // Folders directly in a root have depth 0, so this is the ninth level, and what lies below
      // it stays unknown.
      search.isComplete = false;
    }
  }
}

function countFolder(search: SubmoduleSearch, path: string): boolean {
  // The 2,048th folder is still recorded; the next one is not, and marks the search as incomplete.
  if (search.lookedThrough.length >= MAX_FOLDERS) search.isComplete = false;
  else search.lookedThrough.push(path);
  return search.isComplete;
}

function takeGitFolder(search: SubmoduleSearch, path: string): boolean {
  if (search.gitFolders.size >= MAX_GIT_FOLDERS) search.isComplete = false;
  else search.gitFolders.add(path);
  return search.isComplete;
}

interface WorkTree {
  folder: string;
  gitDir: string;
  trackedHooks: readonly string[];
}

/**
 * Follows the repositories that are checked out inside a work tree, as the index names them, and those inside
 * of these: one whose git folder lies there itself brings settings that no search below `.git` finds.
 */
export async function walkGitlinks(
  { gitDir, topLevel, commonDir }: Repository,
  trackedHooks: readonly string[],
  search: SubmoduleSearch,
  deadline: number,
  readGitFolder: (folders: GitFolders, workTree: string) => Promise<GitFindings>,
): Promise<GitFindings[]> {
  const modules = [join(commonDir, "modules"), join(gitDir, "modules")];
  const shown = (path: string) => shownGitPath(path, commonDir, topLevel);
  const findings: GitFindings[] = [];
  // Holds the folders already queued, so that a checkout reached twice, or through a circle of
  // links, is listed once.
  const listed = new Set([topLevel]);
  let level: WorkTree[] = [{ folder: topLevel, gitDir, trackedHooks }];
  while (level.length > 0 && search.isComplete && Date.now() < deadline) {
    const lists = await mapSideBySide(level, GIT_CALLS_AT_ONCE, (tree) =>
      listGitlinks(tree, shown, deadline),
    );
    findings.push(...lists.map((list) => list.findings));

    // Each path counts, whether checked out or not. Past the limit the filter drops the rest, and
    // the loop ends after this level.
    const paths = lists.flatMap((list) => list.paths).filter((path) => countFolder(search, path));
    const checkedOut = await mapSideBySide(paths, FILES_AT_ONCE, resolveCheckout);
    // Includes paths without a git folder, so that a later checkout there can be noticed.
    findings.push({ ...nothingFound(), watched: checkedOut.map(({ presence }) => presence) });
    level = [];
    const toRead: { folders: GitFolders; folder: string }[] = [];
    for (const { folder, folders } of checkedOut) {
      if (!folders) continue;
      const isKnown =
        search.gitFolders.has(folders.gitDir) || modules.some((root) => isInside(folders.gitDir, root));
      // Known folders must not reach `takeGitFolder`, or they would use up the limit.
      if (!isKnown && takeGitFolder(search, folders.gitDir)) toRead.push({ folders, folder });
      // A known git folder is still queued, because its index can name further repositories.
      if (!listed.has(folder)) level.push({ folder, gitDir: folders.gitDir, trackedHooks: [] });
      listed.add(folder);
    }
    const read = mapSideBySide(toRead, GIT_CALLS_AT_ONCE, ({ folders, folder }) =>
      readGitFolder(folders, folder),
    );
    findings.push(...(await read));
  }
  return findings;
}

async function resolveCheckout(path: string) {
  const presence = await watchPresence(join(path, ".git"));
  const folders = await resolveGitEntry(path);
  return { presence, folders, folder: await realpath(path).catch(() => path) };
}

async function listGitlinks(
  { folder, gitDir, trackedHooks }: WorkTree,
  shown: (path: string) => string,
  deadline: number,
): Promise<{ findings: GitFindings; paths: string[] }> {
  const index = join(gitDir, "index");
  const unreadable = (value: string) =>
    trustEntry({
      group: "git-settings",
      key: "(unreadable index)",
      value,
      source: shown(index),
      when: READ_ON_EVERY_COMMAND,
    });
  const fail = (reason: string) => ({
    findings: { ...nothingFound(), entries: [unreadable(reason)], failed: true },
    paths: [],
  });
  if (await isIrregular(index)) return fail("the index is not a regular file, so it was not read");

  // Must come before git reads the index: a change in between then differs from the recorded state
  // instead of going unnoticed.
  const watched = await watchContent(index);
  const gitArgs = repositoryArgs(gitDir, folder);
  const options = { deadline, maxBytes: MAX_INDEX_BYTES };
  const { code, stdout, stderr } = await runScanGit(folder, [...gitArgs, ...LIST_INDEX], options);
  if (code !== 0) return fail(shortReason(stderr) || "git could not list this repository's files");

  const findings = nothingFound();
  findings.watched.push(watchGitlinks(watched, { top: folder, gitArgs }, stdout, trackedHooks));
  const paths = gitlinkPaths(stdout);
  // Bytes that are not UTF-8 were decoded to U+FFFD, so the path no longer matches the folder on
  // disk.
  for (const path of paths.filter((name) => name.includes("\uFFFD"))) {
    findings.entries.push(
      unreadable(`The name of the repository in ${path} is not UTF-8 text, so its settings were not read.`),
    );
  }
  return { findings, paths: paths.map((path) => join(folder, path)) };
}

/**
 * Builds new arrays on each call, because callers push into them.
 */
export function nothingFound(): GitFindings {
  return { entries: [], watched: [], filterDrivers: [], configHooks: [], trackedHooks: [], failed: false };
}
