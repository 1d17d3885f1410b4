import { dirname, isAbsolute, join, resolve } from "node:path";
import { digestOf, shortReason, trustEntry } from "../entry.js";
import { readRegularFile } from "../regular-file.js";
import type { FolderTrustEntry } from "../types.js";
import { type WatchedFile, watchAll } from "../watched-file.js";
import {
  configFilesOf,
  expandHome,
  findIrregularFile,
  type GitFolders,
  type GitSetting,
  includeTarget,
  parseSetting,
  shownGitPath,
} from "./git-folders.js";
import { scanHooks } from "./git-hooks.js";
import { configHookOf, filterDriverOf, isInclude, judgeGitSetting } from "./git-rules.js";
import { repositoryArgs, runScanGit } from "./run-scan-git.js";

export interface ConfigPlace extends GitFolders {
  /** Null where the repository's own settings say it, as for a submodule's git folder. */
  workTree: string | null;
  /** The repository that the user asked about, for how files are named. */
  shownIn: { commonDir: string; topLevel: string };
  deadline: number;
  /** Its files were looked at just before: none of them is a pipe or a device. */
  isChecked?: boolean;
}

/** What one git folder contributes to a scan. */
export interface GitFindings {
  entries: FolderTrustEntry[];
  watched: WatchedFile[];
  filterDrivers: string[];
  configHooks: string[];
  trackedHooks: string[];
  /** All that count here, the user's own included. */
  settings: readonly ListedSetting[];
  failed: boolean;
}

export function nothingFound(): GitFindings {
  const names = { filterDrivers: [], configHooks: [], trackedHooks: [] };
  return { entries: [], watched: [], ...names, settings: [], failed: false };
}

export const READ_ON_EVERY_COMMAND = "git reads it on every command";

export interface ListedSetting extends GitSetting {
  scope: string;
  origin: string;
}

/** Finds what the settings and hooks of one git folder would run. */
export async function scanConfig(place: ConfigPlace): Promise<GitFindings> {
  const { gitDir, commonDir, deadline } = place;
  const readSince = Date.now();
  const files = [...configFilesOf(place), join(gitDir, "HEAD"), join(gitDir, "commondir")];
  const watched = await watchAll(files, readSince);
  const listing = await listSettings(place);
  if (typeof listing === "string") {
    const entry = await unreadableConfig(place, listing);
    return { ...nothingFound(), entries: [entry], watched, failed: true };
  }

  const found = judgeSettings(listing, place);
  const workTree = place.workTree ?? ownWorkTree(listing, commonDir);
  const hooksFolder = hooksFolderOf(listing, commonDir, workTree);
  const hooks = hooksFolder
    ? await scanHooks({ folder: hooksFolder, gitDir, commonDir, workTree, shown: showPath(place), deadline })
    : null;
  return {
    entries: [...found.entries, ...(hooks?.entries ?? [])],
    // Files that only the listing named: a change since it began is caught by the time it began.
    watched: [...watched, ...(await watchAll(found.files, readSince)), ...(hooks?.watched ?? [])],
    filterDrivers: found.filterDrivers,
    configHooks: found.configHooks,
    trackedHooks: hooks?.tracked ?? [],
    settings: listing,
    failed: hooks?.failed ?? false,
  };
}

/** All settings that count in a git folder, or the reason why they can't be told. */
async function listSettings(place: ConfigPlace): Promise<ListedSetting[] | string> {
  const irregular = place.isChecked ? null : await findIrregularFile(place, place.deadline);
  if (irregular) return `${showPath(place)(irregular)} is not a regular file, so it was not read`;
  const args = [
    ...repositoryArgs(place.gitDir, place.workTree ?? place.gitDir),
    ...["config", "--list", "--show-scope", "--show-origin", "-z", "--includes"],
  ];
  const { code, stdout, stderr } = await runScanGit(place.gitDir, args, { deadline: place.deadline });
  if (code !== 0) return shortReason(stderr) || "git could not list this repository's settings";

  const fields = stdout.split("\0");
  const settings: ListedSetting[] = [];
  for (let at = 0; at + 2 < fields.length; at += 3) {
    const [scope = "", origin = "", text = ""] = fields.slice(at, at + 3);
    settings.push({ scope, origin, ...parseSetting(text) });
  }
  return settings;
}

/** Keeps its approval until the configuration file changes, whatever git says about it each time. */
export async function identityOfConfig(commonDir: string, otherwise: string): Promise<string> {
  return digestOf(await readRegularFile(join(commonDir, "config")).catch(() => otherwise));
}

async function unreadableConfig(place: ConfigPlace, reason: string): Promise<FolderTrustEntry> {
  return trustEntry({
    group: "git-settings",
    key: "(unreadable config)",
    value: reason,
    source: showPath(place)(join(place.commonDir, "config")),
    when: READ_ON_EVERY_COMMAND,
    identity: await identityOfConfig(place.commonDir, reason),
  });
}

function showPath({ shownIn }: ConfigPlace): (path: string) => string {
  return (path) => shownGitPath(path, shownIn.commonDir, shownIn.topLevel);
}

/** Only what the repository itself sets is judged: the rest is the user's own. */
export const isOwnScope = (scope: string) => scope === "local" || scope === "worktree";

function judgeSettings(settings: readonly ListedSetting[], place: ConfigPlace) {
  const entries: FolderTrustEntry[] = [];
  const files = new Set<string>();
  const filterDrivers = new Set<string>();
  const configHooks = new Set<string>();
  for (const { scope, origin, key, value } of settings) {
    const file = originFile(origin, place.gitDir);
    if (file) files.add(file);
    if (!isOwnScope(scope)) continue;
    if (isInclude(key)) {
      files.add(includeTarget(value, file ? dirname(file) : place.commonDir));
      continue;
    }
    const driver = filterDriverOf(key);
    if (driver) filterDrivers.add(driver);
    const hook = configHookOf(key);
    if (hook) configHooks.add(hook);
    const risk = judgeGitSetting(key, value);
    if (!risk) continue;
    const source = file ? showPath(place)(file) : origin;
    entries.push(trustEntry({ ...risk, key, value, source }));
    if (key.includes("\uFFFD")) entries.push(unnameable(key, source));
  }
  return {
    entries,
    files: [...files],
    filterDrivers: [...filterDrivers],
    configHooks: [...configHooks],
  };
}

/** Where git reads a folder that is not allowed, such programs are switched off by name. This one has none. */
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

function ownWorkTree(settings: readonly ListedSetting[], commonDir: string): string {
  const set = lastOf(settings, "core.worktree", true)?.value;
  return set ? resolve(commonDir, set) : commonDir;
}

/** Null where the user's own settings name one folder of hooks for all repositories. */
function hooksFolderOf(
  settings: readonly ListedSetting[],
  commonDir: string,
  workTree: string,
): string | null {
  const set = lastOf(settings, "core.hookspath");
  if (!set?.value) return join(commonDir, "hooks");
  const path = expandHome(set.value);
  return isAbsolute(path) && !isOwnScope(set.scope) ? null : resolve(workTree, path);
}
