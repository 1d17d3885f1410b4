import { readdir } from "node:fs/promises";
import { isAbsolute, join, resolve } from "node:path";
import { isPlainName } from "../../../../common/plain-name.js";
import { entryExists } from "../../../lib/file-there.js";
import { trustEntry } from "../entry.js";
import { FILES_AT_ONCE, GIT_CALLS_AT_ONCE, mapInParallel } from "../map-in-parallel.js";
import { readRegularFile } from "../regular-file.js";
import type { FolderTrustEntry } from "../types.js";
import { type WatchedFile, watchAll, watchPresence } from "../watched-file.js";
import { pulledPath, resolveTarget } from "./find-pulled-paths.js";
import {
  type GitFindings,
  isOwnScope,
  joinFound,
  type ListedSetting,
  nothingFound,
  ownWorkTree,
  type RepositoryToScan,
  scanConfig,
} from "./git-config.js";
import {
  expandHome,
  followGitEntry,
  type GitFolders,
  type GitSetting,
  isSoundGitFolder,
} from "./git-folders.js";

/** The settings of a repository that take effect when git pushes to it. */
const RUN_ON_RECEIVING =
  /^(?:core\.(?:hookspath|alternaterefscommand|fsmonitor)|gc\.recentobjectshook|(?:filter|gpg)\..+|link .+|\(.+\))$/s;

/**
 * Finds what a push from a repository would run: hooks of repositories that its own remotes lead to and that may have
 * come with the folder. A remote with an absolute path is safe, because it must have been written on this machine.
 */
export async function scanLocalRemotes(
  repository: RepositoryToScan,
  { settings }: GitFindings,
): Promise<GitFindings> {
  const topLevel = repository.workTree ?? ownWorkTree(settings, repository.commonDir);
  const { gitFolders, ...found } = await findLocalRemotes(
    repository.commonDir,
    topLevel,
    settings,
    repository.workTrees,
  );
  const read = await mapInParallel(gitFolders, GIT_CALLS_AT_ONCE, async (folders) =>
    onlyWhatReceivingRuns(await scanConfig({ ...repository, ...folders, workTree: null, isChecked: false })),
  );
  return joinFound([{ ...nothingFound(), ...found }, ...read]);
}

async function findLocalRemotes(
  commonDir: string,
  topLevel: string,
  settings: readonly ListedSetting[],
  workTrees: readonly string[],
): Promise<{ entries: FolderTrustEntry[]; gitFolders: GitFolders[]; watched: WatchedFile[] }> {
  const own = settings.filter(({ scope }) => isOwnScope(scope));
  const remotes = writtenAddresses(own);
  const files = ["remotes", "branches"].map((name) => join(commonDir, name));
  const filed = await Promise.all(files.map((folder) => readdir(folder).catch(() => [])));
  for (const name of [...branchRemotes(own), ...filed.flat()]) if (!remotes.has(name)) remotes.set(name, []);
  const addresses = await Promise.all(
    [...remotes].map(async ([name, written]) => {
      // An empty address cancels those before it. Git may then use addresses from outside the settings, so add these.
      const isWritten = written.length > 0 && !written.includes("");
      return isWritten ? written : [...written, ...(await unwrittenAddresses(commonDir, name))];
    }),
  );
  const paths = withReplacements(addresses.flat(), settings).flatMap(
    (address) => pathFromHere(address) ?? [],
  );
  const targets = [...new Set(paths)].map((path) => resolve(topLevel, path));
  const [found, pulled, watched] = await Promise.all([
    mapInParallel(targets, FILES_AT_ONCE, gitFoldersAt),
    mapInParallel(targets, FILES_AT_ONCE, (target) => findPulledRemote(target, workTrees)),
    Promise.all(targets.map(watchPresence)),
  ]);
  return {
    entries: pulled.flat(),
    gitFolders: found.flat(),
    watched: [...watched, ...(await watchAll(files))],
  };
}

/**
 * Returns the remotes that branches use, if these are paths. Ignores plain names, because each is the name of a remote,
 * or of one that was removed.
 */
function branchRemotes(settings: readonly GitSetting[]): string[] {
  return settings
    .filter(({ key }) => /^(?:branch\..+\.(?:push)?remote|remote\.pushdefault)$/s.test(key))
    .flatMap(({ value }) => (/[\\/]/.test(value) ? value : []));
}

/** Reports a remote that a pull can write to, because a push runs the hooks that are there by then. */
async function findPulledRemote(target: string, workTrees: readonly string[]): Promise<FolderTrustEntry[]> {
  const path = pulledPath(await resolveTarget(target), workTrees);
  if (!path || (await entryExists(join(target, ".git")))) return [];
  return [
    trustEntry({
      group: "git-settings",
      key: "remote",
      value: path,
      source: ".git/config",
      when: "runs hooks on push that a pull can bring",
      isRare: true,
    }),
  ];
}

function onlyWhatReceivingRuns(findings: GitFindings): GitFindings {
  const counts = ({ group, key }: FolderTrustEntry) => group === "git-hooks" || RUN_ON_RECEIVING.test(key);
  return { ...findings, entries: findings.entries.filter(counts) };
}

/** Returns the addresses of each remote by the remote's name. */
function writtenAddresses(settings: readonly GitSetting[]): Map<string, string[]> {
  const remotes = new Map<string, string[]>();
  for (const { key, value } of settings) {
    const [, name, setting = ""] = /^remote\.(.+)\.([^.]+)$/s.exec(key) ?? [];
    if (name === undefined) continue;
    const addresses = remotes.get(name) ?? [];
    if (/^(?:push)?url$/.test(setting)) addresses.push(value);
    remotes.set(name, addresses);
  }
  return remotes;
}

/**
 * Returns the addresses of a remote that has none in the settings. Git then reads files that its first versions wrote,
 * and finally uses the name itself as the address.
 */
async function unwrittenAddresses(commonDir: string, name: string): Promise<string[]> {
  if (!isPlainName(name)) return [name];
  const files = ["remotes", "branches"].map((folder) => join(commonDir, folder, name));
  const texts = await Promise.all(files.map((file) => readRegularFile(file).then(String, () => "")));
  const lines = texts.flatMap((text) => text.split("\n"));
  const [remotes = "", branches = ""] = texts;
  const isThere = /^URL:/m.test(remotes) || branches.trim() !== "";
  return [...(isThere ? [] : [name]), ...lines.map((line) => line.replace(/^URL:|#.*/g, "").trim())];
}

/** Adds the addresses that result if the settings replace the start of an address. */
function withReplacements(addresses: readonly string[], settings: readonly GitSetting[]): string[] {
  const rules = settings.flatMap(({ key, value: beginning }) => {
    const [, base] = /^url\.(.*)\.(?:push)?insteadof$/s.exec(key) ?? [];
    return base === undefined ? [] : { base, beginning };
  });
  const replaced = addresses.flatMap((address) =>
    rules
      .filter(({ beginning }) => address.startsWith(beginning))
      .map(({ base, beginning }) => base + address.slice(beginning.length)),
  );
  return [...addresses, ...replaced];
}

/** Returns a path that is relative to the work tree or in the home folder. Null for every other address. */
function pathFromHere(address: string): string | null {
  const [, inUrl] = /^file:\/\/[^/]*(\/.*)$/s.exec(address) ?? [];
  if (inUrl === undefined && /^[^/]+:/.test(address)) return null;
  const path = (inUrl ?? address).replace(/(?:%[0-9a-f]{2})+/gi, (codes) =>
    inUrl === undefined ? codes : Buffer.from(codes.replaceAll("%", ""), "hex").toString(),
  );
  // On Linux, `/proc/…/cwd` can be the folder in which git runs, so treat it as a relative path.
  const relative = path.replace(/^.*\/(?:proc|dev)\/.*\/cwd(?=\/|$)/s, ".");
  return relative === "" || isAbsolute(relative) ? null : expandHome(relative);
}

/** Returns the git folders that a remote's path can lead to. Tries all the ways in which git completes such a path. */
async function gitFoldersAt(path: string): Promise<GitFolders[]> {
  const entries = [join(path, ".git"), path, join(`${path}.git`, ".git"), `${path}.git`];
  const found = await Promise.all(
    entries.map(async (entry) => {
      const folders = await followGitEntry(entry);
      return folders && (await isSoundGitFolder(folders)) ? folders : [];
    }),
  );
  return found.flat();
}
