import { readdir, stat } from "node:fs/promises";
import { basename, join, relative } from "node:path";
import { digestOf } from "../../../lib/digest.js";
import { errorMessage } from "../../../lib/log.js";
import { isInside } from "../../../lib/paths-inside.js";
import { trustEntry } from "../entry.js";
import { FILES_AT_ONCE, mapInParallel } from "../map-in-parallel.js";
import { readRegularFile } from "../regular-file.js";
import type { FolderTrustEntry } from "../types.js";
import { type WatchedFile, watchAll } from "../watched-file.js";
import { repositoryArgs, runScanGit } from "./run-scan-git.js";

export interface HooksFolder {
  folder: string;
  gitDir: string;
  commonDir: string;
  /** The folder with the repository's files. Null if nothing is checked out. */
  workTree: string | null;
  /** Returns a hook's file as the user sees it. */
  shown: (path: string) => string;
  deadline: number;
}

export interface HooksFound {
  entries: FolderTrustEntry[];
  watched: WatchedFile[];
  /** Paths of the hooks that are under version control, relative to the work tree. */
  tracked: string[];
  failed: boolean;
}

const SHOWN_BYTES = 65_536;

/** Finds the programs that git runs on its events. */
export async function scanHooks(folder: HooksFolder): Promise<HooksFound> {
  const names = (await readdir(folder.folder).catch(() => [])).sort();
  const paths = names.map((name) => join(folder.folder, name));
  const candidates = paths.filter((path) => !path.endsWith(".sample"));
  const watched = await watchAll([folder.folder, ...candidates]);

  const runnable = await mapInParallel(candidates, FILES_AT_ONCE, isRunnable);
  const hooks = candidates.filter((_, index) => runnable[index]);
  const { tracked, failed } = await findTracked(hooks, folder);
  const entries = await mapInParallel(hooks, FILES_AT_ONCE, (path) =>
    Date.now() < folder.deadline
      ? readHook(path, folder.shown(path), tracked.has(path))
      : Promise.resolve(null),
  );
  return {
    entries: entries.filter((entry) => entry !== null),
    watched,
    tracked: [...tracked.values()],
    failed,
  };
}

async function isRunnable(path: string): Promise<boolean> {
  const stats = await stat(path).catch(() => null);
  if (!stats?.isFile()) return false;
  return process.platform === "win32" || (stats.mode & 0o111) !== 0;
}

/**
 * Finds the hooks that are under version control. They change with the repository's commits, so the user isn't asked
 * about each change.
 */
async function findTracked(
  hooks: readonly string[],
  { gitDir, commonDir, workTree, deadline }: HooksFolder,
): Promise<{ tracked: Map<string, string>; failed: boolean }> {
  const tracked = new Map<string, string>();
  if (workTree === null) return { tracked, failed: false };
  const inWorkTree = hooks.filter((path) => isInside(path, workTree) && !isInside(path, commonDir));
  if (inWorkTree.length === 0) return { tracked, failed: false };

  const paths = new Map(inWorkTree.map((path) => [relative(workTree, path), path]));
  const args = ["--literal-pathspecs", "ls-files", "-z", "--", ...paths.keys()];
  const listing = await runScanGit(workTree, [...repositoryArgs(gitDir, workTree), ...args], { deadline });
  if (listing.code !== 0) return { tracked, failed: true };
  for (const name of listing.stdout.split("\0")) {
    const path = paths.get(name);
    if (path) tracked.set(path, name);
  }
  return { tracked, failed: false };
}

async function readHook(path: string, source: string, isTracked: boolean): Promise<FolderTrustEntry> {
  const about = {
    group: "git-hooks",
    key: basename(path),
    source,
    when: `runs on git's ${basename(path)}`,
  } as const;
  try {
    const body = await readRegularFile(path);
    const more = body.length - SHOWN_BYTES;
    const text = body.subarray(0, SHOWN_BYTES).toString("utf8");
    const value = more > 0 ? `${text}\n[${more} more bytes not shown]` : text;
    return trustEntry({ ...about, value, identity: isTracked ? "tracked" : digestOf(body) });
  } catch (error) {
    const value = `could not read this file: ${errorMessage(error)}`;
    return trustEntry({ ...about, value, identity: digestOf(value) });
  }
}
