import { realpath } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { isFresh } from "../../lib/fresh.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { foldersUpwards, isInside } from "../../lib/paths-inside.js";
import { scanAgentSettings } from "./agent-scan/scan-agent-settings.js";
import { fingerprintOf } from "./entry.js";
import { isSoundGitFolder, resolveGitEntry } from "./git-scan/git-folders.js";
import { createIndexLister, type IndexLister } from "./git-scan/list-index.js";
import { locateRepository, type Repository } from "./git-scan/locate-repository.js";
import { watchSigns } from "./git-scan/repository-signs.js";
import { scanRepository, WHOLE_SCAN_MS } from "./git-scan/scan-git-settings.js";
import type { FolderTrustScan, GitPart } from "./types.js";
import { areUnchanged, type WatchedFile, watchAll, withDigest } from "./watched-file.js";

export interface ScanOptions {
  /** Whether to scan again even if nothing has changed since the last scan. */
  fresh?: boolean;
}

const CACHED_SCANS = 256;
/** After this time, a scan that couldn't read everything is repeated. */
const FAILED_SCAN_MS = 30_000;

const cache = new Map<string, { scan: FolderTrustScan; failedAt?: number }>();
const scanning = new KeyedQueue();

/** Finds what a folder's own settings would make git and the agent run. Throws only if git isn't installed. */
export async function scanFolder(
  path: string,
  { fresh = false }: ScanOptions = {},
): Promise<FolderTrustScan> {
  const root = await realpath(path).catch(() => null);
  if (root === null) return emptyScan(resolve(path));
  if (fresh) return scanAndKeep(root);
  // After waiting, check the cache again, because another caller may just have scanned the same folder.
  return (
    (await cachedScan(root)) ?? scanning.run(root, async () => (await cachedScan(root)) ?? scanAndKeep(root))
  );
}

async function cachedScan(root: string): Promise<FolderTrustScan | null> {
  const kept = cache.get(root);
  if (!kept || (kept.failedAt !== undefined && !isFresh(kept.failedAt, FAILED_SCAN_MS))) return null;
  return (await areUnchanged(kept.scan.watched)) ? kept.scan : null;
}

async function scanAndKeep(root: string): Promise<FolderTrustScan> {
  const began = Date.now();
  const { scan, failed } = await buildScan(root);
  cache.delete(root);
  cache.set(root, { scan, ...(failed && { failedAt: began }) });
  const [oldest] = cache.keys();
  if (cache.size > CACHED_SCANS && oldest !== undefined) cache.delete(oldest);
  return scan;
}

function emptyScan(path: string): FolderTrustScan {
  const nothing = { git: null, gitEntries: [], entries: [], fingerprint: "", watched: [] };
  return { key: path, root: path, displayName: basename(path), ...nothing };
}

async function buildScan(root: string): Promise<{ scan: FolderTrustScan; failed: boolean }> {
  const deadline = Date.now() + WHOLE_SCAN_MS;
  const listIndex = createIndexLister(deadline);
  const [userSettings, signs] = await Promise.all([watchAll(userSettingsFiles()), watchSigns(root)]);
  const located = await locateRepository(root, deadline);
  const signsThatCount = signs(located && "repository" in located ? located.repository.gitDir : null);
  const checkout = located && ("unreadable" in located ? located.unreadable : located.repository);
  const [git, agent] = await Promise.all([
    located && "repository" in located
      ? scanRepository(located.repository, deadline, listIndex)
      : (located?.unreadable ?? null),
    scanAgentPart(root, checkout, listIndex),
  ]);

  const gitEntries = Object.freeze([...(git?.entries ?? [])]);
  const entries = Object.freeze([...gitEntries, ...agent.entries]);
  const watched = distinct([
    ...userSettings,
    ...(await signsThatCount),
    ...(git?.watched ?? []),
    ...agent.watched,
  ]);
  const settings = git && join(git.commonDir, "config");
  const scan: FolderTrustScan = Object.freeze({
    key: git?.commonDir ?? root,
    root,
    displayName: displayNameOf(root, git),
    git: git && Object.freeze(git),
    gitEntries,
    entries,
    fingerprint: fingerprintOf(entries),
    watched: await Promise.all(
      watched.map((record) => (record.path === settings ? withDigest(record) : record)),
    ),
  });
  return { scan, failed: agent.failed || (git?.failed ?? false) };
}

/** Returns the user's own settings files, which git reads in every repository. */
function userSettingsFiles(): string[] {
  const config = process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
  const global = process.env.GIT_CONFIG_GLOBAL;
  return global ? [global] : [join(homedir(), ".gitconfig"), join(config, "git", "config")];
}

type RepositoryLocation = Pick<Repository, "commonDir" | "topLevel">;

async function scanAgentPart(root: string, repository: RepositoryLocation | null, listIndex: IndexLister) {
  const top = repository && (await findCheckoutRoot(root, repository));
  if (!repository || !top) return scanAgentSettings([root], root);
  const { commonDir, topLevel } = repository;
  const last = isInside(top, topLevel) ? topLevel : top;
  const main = basename(commonDir) === ".git" ? dirname(commonDir) : null;
  const chain = foldersUpwards(root).filter((folder) => isInside(folder, last));
  return scanAgentSettings(chain, top, { top, mainCheckout: main === top ? null : main, listIndex });
}

/**
 * Returns the root of the checkout as the agent finds it: by the files. If they don't lead to it, returns git's own
 * answer, or null if that isn't around `root`.
 */
async function findCheckoutRoot(
  root: string,
  { commonDir, topLevel }: RepositoryLocation,
): Promise<string | null> {
  for (const folder of foldersUpwards(root)) {
    const git = await resolveGitEntry(folder);
    if (git?.commonDir === commonDir && (await isSoundGitFolder(git))) return folder;
  }
  return isInside(root, topLevel) ? topLevel : null;
}

/** Returns the name that the user sees. All checkouts of a repository have the name of its main one. */
function displayNameOf(root: string, git: GitPart | null): string {
  if (!git) return basename(root);
  return basename(basename(git.commonDir) === ".git" ? dirname(git.commonDir) : git.topLevel);
}

/** Removes duplicates, because several parts of a scan record the same file. */
function distinct(watched: readonly WatchedFile[]): WatchedFile[] {
  const byState = new Map(watched.map((record) => [`${record.kind}\0${record.path}\0${record.sig}`, record]));
  return [...byState.values()];
}
