import { gitRead } from "../../agents/git/run-git.js";
import { isFresh } from "../../lib/fresh.js";
import { resolveInWorkspace } from "../files/workspace-path.js";
import { isManagedByGit } from "../watch/ask-git.js";
import { type FileList, walkFiles } from "../watch/walk-files.js";

/** A list contains at most this many paths. */
export const LIST_ALL_CAP = 50_000;
const KEPT_MS = 10_000;
const MAX_FOLDERS = 20;

interface Kept {
  at: number;
  list: Promise<FileList>;
}

const kept = new Map<string, Kept>();

/** Lists all files in the working folder that git doesn't ignore. Cached for ten seconds. */
export async function listAllFiles(folder: string): Promise<FileList> {
  const { realRoot } = await resolveInWorkspace(folder, "");
  const known = kept.get(realRoot);
  if (known && isFresh(known.at, KEPT_MS)) return known.list;
  const list = listRepoFiles(realRoot);
  kept.delete(realRoot);
  kept.set(realRoot, { at: Date.now(), list });
  if (kept.size > MAX_FOLDERS) kept.delete([...kept.keys()][0] ?? "");
  // Don't cache a failure, so that the next call tries again.
  list.catch(() => kept.delete(realRoot));
  return list;
}

/** Lists the files that git knows or would add. In a folder that git doesn't manage, lists the files on disk. */
export async function listRepoFiles(realRoot: string): Promise<FileList> {
  if (!(await isManagedByGit(realRoot))) return walkFiles(realRoot, LIST_ALL_CAP);
  const list = (...words: string[]) =>
    gitRead(realRoot, ["ls-files", "-z", ...words], { timeoutMs: 15_000, check: true });
  const [present, deleted] = await Promise.all([
    list("--cached", "--others", "--exclude-standard"),
    list("--deleted"),
  ]);
  const gone = new Set(deleted.stdout.split("\0"));
  const paths = new Set<string>();
  for (const path of present.stdout.split("\0")) {
    // Skip nested repositories. Git lists them with a "/" at the end, without their files.
    if (path === "" || path.endsWith("/") || gone.has(path) || paths.has(path)) continue;
    if (paths.size >= LIST_ALL_CAP) return { paths: [...paths], truncated: true };
    paths.add(path);
  }
  return { paths: [...paths], truncated: false };
}
