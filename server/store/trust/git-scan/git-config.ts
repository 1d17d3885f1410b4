import { isAbsolute, join, resolve } from "node:path";
import { digestOf } from "../../../lib/digest.js";
import { shortReason, trustEntry } from "../entry.js";
import { readRegularFile } from "../regular-file.js";
import type { FolderTrustEntry } from "../types.js";
import { type WatchedFile, watchAll, watchLink } from "../watched-file.js";
import { type FiledSetting, readOtherIncludes } from "./conditional-includes.js";
import { findPulledPaths } from "./find-pulled-paths.js";
import {
  configFilesOf,
  expandHome,
  findIrregularFile,
  type GitFolders,
  type GitSetting,
  parseSetting,
  shownGitPath,
} from "./git-folders.js";
import { scanHooks } from "./git-hooks.js";
import {
  configHookOf,
  filterDriverOf,
  isInclude,
  isTooLong,
  judgeGitSetting,
  shownSetting,
} from "./git-rules.js";
import { findLinksOut } from "./links-out.js";
import { repositoryArgs, runScanGit } from "./run-scan-git.js";
import { findWaitingCommands } from "./waiting-commands.js";

export interface RepositoryToScan extends GitFolders {
  /**
   * The folder with the repository's files. Null if the repository's own settings name it, as for a submodule's git
   * folder.
   */
  workTree: string | null;
  /** The repository that the user asked about. Shown paths are relative to it. */
  shownIn: { commonDir: string; topLevel: string };
  deadline: number;
  /** The folders that a pull writes to. */
  workTrees: readonly string[];
  /** Whether the repository's files were just checked, so that none of them is a pipe or a device. */
  isChecked?: boolean;
}

/** What the scan of one git folder found. */
export interface GitFindings {
  entries: FolderTrustEntry[];
  watched: WatchedFile[];
  filterDrivers: string[];
  configHooks: string[];
  trackedHooks: string[];
  /** All settings that apply here, including the user's own. */
  settings: readonly ListedSetting[];
  failed: boolean;
}

export function nothingFound(): GitFindings {
  const names = { filterDrivers: [], configHooks: [], trackedHooks: [] };
  return { entries: [], watched: [], ...names, settings: [], failed: false };
}

/** Leaves out `settings`, because they belong to a single repository. */
export function joinFound(parts: readonly GitFindings[]): GitFindings {
  return {
    entries: parts.flatMap(({ entries }) => entries),
    watched: parts.flatMap(({ watched }) => watched),
    filterDrivers: parts.flatMap(({ filterDrivers }) => filterDrivers),
    configHooks: parts.flatMap(({ configHooks }) => configHooks),
    trackedHooks: parts.flatMap(({ trackedHooks }) => trackedHooks),
    settings: [],
    failed: parts.some(({ failed }) => failed),
  };
}

const SHOWN_CHARACTERS = 300;

export const READ_ON_EVERY_COMMAND = "git reads it on every command";

export interface ListedSetting extends GitSetting {
  scope: string;
  origin: string;
}

/** Finds what the settings and hooks of one git folder would run. */
export async function scanConfig(repo: RepositoryToScan): Promise<GitFindings> {
  const { gitDir, commonDir, deadline } = repo;
  const readSince = Date.now();
  const files = [...configFilesOf(repo), join(gitDir, "HEAD"), join(gitDir, "commondir")];
  const watched = await watchAll(files, readSince);
  const listing = await listSettings(repo);
  if (typeof listing === "string") {
    const entry = await unreadableConfig(repo, listing);
    return { ...nothingFound(), entries: [entry], watched, failed: true };
  }

  const active = listing
    .filter((setting) => !isTooLong(setting))
    .map((setting) => ({ ...setting, file: originFile(setting.origin, gitDir) }));
  const own = active.flatMap(({ scope, key, value, file }) =>
    isOwnScope(scope) ? { key, value, file: file ?? join(commonDir, "config") } : [],
  );
  const others = await readOtherIncludes(own, new Set(active.flatMap(({ file }) => file ?? [])), deadline);
  const settings = [...active, ...others.settings.map(asListed)];
  const found = judgeSettings(listing, repo);
  const elsewhere = judgeSettings(others.settings.map(asListed), repo);
  const workTree = repo.workTree ?? ownWorkTree(active, commonDir);
  const shown = showPath(repo);
  const hooksFolders = hooksFoldersOf(active, others.settings, commonDir, workTree);
  const includes = [...own, ...others.settings].filter(({ key }) => isInclude(key));
  const [links, waiting, pulled, ...hooks] = await Promise.all([
    findLinksOut(repo, shown),
    findWaitingCommands(gitDir, shown),
    findPulledPaths({ ...repo, hooks: hooksFolders, includes }, shown),
    ...hooksFolders.map((folder) => scanHooks({ folder, gitDir, commonDir, workTree, shown, deadline })),
  ]);
  const included = [...found.files, ...elsewhere.files, ...others.files];
  return {
    entries: [
      ...found.entries,
      ...elsewhere.entries.map((entry) => Object.freeze({ ...entry, isRare: true })),
      ...others.unread.map((file) => unreadInclude(shown(file))),
      ...others.moving.map((value) => movingInclude(value, shown(join(commonDir, "config")))),
      ...links.entries,
      ...waiting.entries,
      ...pulled,
      ...hooks.flatMap(({ entries }) => entries),
    ],
    // Git read the included files before we knew their names. Pass `readSince`, so that changes since then are noticed.
    watched: [
      ...watched,
      ...(await watchAll([...new Set(included)], readSince)),
      ...others.files.map(watchLink),
      ...hooksFolders.map(watchLink),
      ...links.watched,
      ...waiting.watched,
      ...hooks.flatMap((each) => each.watched),
    ],
    filterDrivers: [...found.filterDrivers, ...elsewhere.filterDrivers],
    configHooks: [...found.configHooks, ...elsewhere.configHooks],
    trackedHooks: hooks.flatMap(({ tracked }) => tracked),
    settings,
    failed: others.unread.length > 0 || hooks.some(({ failed }) => failed),
  };
}

function asListed({ key, value, file }: FiledSetting): ListedSetting {
  return { scope: "local", origin: `file:${file}`, key, value };
}

function unreadInclude(source: string): FolderTrustEntry {
  const value = "git did not read this file in time.";
  return trustEntry({
    group: "git-settings",
    key: "(unreadable config)",
    value,
    source,
    when: READ_ON_EVERY_COMMAND,
  });
}

function movingInclude(value: string, source: string): FolderTrustEntry {
  const when = "git reads more settings there, from another file each time";
  return trustEntry({ group: "git-settings", key: "include.path", value, source, when, isRare: true });
}

/** Returns all settings that apply in a git folder, or the reason why they can't be read. */
async function listSettings(repo: RepositoryToScan): Promise<ListedSetting[] | string> {
  const irregular = repo.isChecked ? null : await findIrregularFile(repo, repo.deadline);
  if (irregular) return `${showPath(repo)(irregular)} is not a regular file, so it was not read`;
  const args = [
    ...repositoryArgs(repo.gitDir, repo.workTree ?? repo.gitDir),
    ...["config", "--list", "--show-scope", "--show-origin", "-z", "--includes"],
  ];
  const { code, stdout, stderr } = await runScanGit(repo.gitDir, args, { deadline: repo.deadline });
  if (code !== 0) return shortReason(stderr) || "git could not list this repository's settings";

  const fields = stdout.split("\0");
  const settings: ListedSetting[] = [];
  for (let at = 0; at + 2 < fields.length; at += 3) {
    const [scope = "", origin = "", text = ""] = fields.slice(at, at + 3);
    settings.push({ scope, origin, ...parseSetting(text) });
  }
  return settings;
}

/**
 * Returns the identity of the entry for a repository that git can't read. It depends on the content of the
 * configuration file, because git's message may vary. So an approval is valid until the file changes.
 */
export async function identityOfConfig(commonDir: string, otherwise: string): Promise<string> {
  return digestOf(await readRegularFile(join(commonDir, "config")).catch(() => otherwise));
}

async function unreadableConfig(repo: RepositoryToScan, reason: string): Promise<FolderTrustEntry> {
  return trustEntry({
    group: "git-settings",
    key: "(unreadable config)",
    value: reason,
    source: showPath(repo)(join(repo.commonDir, "config")),
    when: READ_ON_EVERY_COMMAND,
    identity: await identityOfConfig(repo.commonDir, reason),
  });
}

function showPath({ shownIn }: RepositoryToScan): (path: string) => string {
  return (path) => shownGitPath(path, shownIn.commonDir, shownIn.topLevel);
}

/** Only the repository's own settings are checked. All others are the user's. */
export const isOwnScope = (scope: string) => scope === "local" || scope === "worktree";

function judgeSettings(settings: readonly ListedSetting[], repo: RepositoryToScan) {
  const entries: FolderTrustEntry[] = [];
  const files = new Set<string>();
  const filterDrivers = new Set<string>();
  const configHooks = new Set<string>();
  for (const { scope, origin, key, value } of settings) {
    const file = originFile(origin, repo.gitDir);
    if (file) files.add(file);
    if (!isOwnScope(scope)) continue;
    const driver = filterDriverOf(key);
    if (driver) filterDrivers.add(driver);
    const hook = configHookOf(key);
    if (hook) configHooks.add(hook);
    const source = file ? showPath(repo)(file) : origin;
    if (isTooLong({ key, value })) entries.push(tooLong(key, value, source));
    const risk = judgeGitSetting(key, value);
    if (!risk) continue;
    entries.push(trustEntry({ ...risk, key, value: shownSetting(key, value), source }));
    if (key.includes("\uFFFD")) entries.push(unnameable(key, source));
  }
  return {
    entries,
    files: [...files],
    filterDrivers: [...filterDrivers],
    configHooks: [...configHooks],
  };
}

function tooLong(key: string, value: string, source: string): FolderTrustEntry {
  const start = (text: string) =>
    text.length > SHOWN_CHARACTERS ? `${text.slice(0, SHOWN_CHARACTERS)}…` : text;
  return trustEntry({
    group: "git-settings",
    key: start(key),
    value: start(value),
    source,
    when: "is longer than any path or address",
    identity: digestOf(value),
    isRare: true,
  });
}

/**
 * Reports a program whose name isn't valid text. If a folder isn't allowed, git runs with such programs switched off by
 * name, which is impossible for this one.
 */
function unnameable(key: string, source: string): FolderTrustEntry {
  const value = `The name of ${key} is not UTF-8 text, so the program can't be switched off.`;
  const when = READ_ON_EVERY_COMMAND;
  return trustEntry({ group: "git-settings", key: "(unreadable config)", value, source, when });
}

function originFile(origin: string, workingFolder: string): string | null {
  if (!origin.startsWith("file:")) return null;
  const path = origin.slice("file:".length);
  return isAbsolute(path) ? path : join(workingFolder, path);
}

function lastOf(settings: readonly ListedSetting[], key: string, ownOnly = false): ListedSetting | undefined {
  return settings.findLast((setting) => setting.key === key && (!ownOnly || isOwnScope(setting.scope)));
}

export function ownWorkTree(settings: readonly ListedSetting[], commonDir: string): string {
  return chosenWorkTree(settings, commonDir) ?? commonDir;
}

/** Returns the work tree that the repository's own settings name. Null if they name none. */
export function chosenWorkTree(settings: readonly ListedSetting[], commonDir: string): string | null {
  const set = lastOf(settings, "core.worktree", true)?.value;
  return set ? resolve(commonDir, set) : null;
}

/**
 * Returns the folders from which git may run hooks. Leaves out a folder that the user's own settings name for all
 * repositories.
 */
function hooksFoldersOf(
  settings: readonly ListedSetting[],
  others: readonly GitSetting[],
  commonDir: string,
  workTree: string,
): string[] {
  const folderAt = (value: string) =>
    value ? resolve(workTree, expandHome(value)) : join(commonDir, "hooks");
  const set = lastOf(settings, "core.hookspath");
  const isUsers = set?.value && isAbsolute(expandHome(set.value)) && !isOwnScope(set.scope);
  const elsewhere = others.filter(({ key }) => key === "core.hookspath").map(({ value }) => folderAt(value));
  return [...new Set([...(isUsers ? [] : [folderAt(set?.value ?? "")]), ...elsewhere])];
}
