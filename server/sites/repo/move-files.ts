import { randomUUID } from "node:crypto";
import { copyFile, lstat, mkdir, readlink, rename, rm, rmdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { signatureOfStats } from "../../lib/atomic-write.js";
import { errorCode } from "../../lib/file-error.js";
import { cloneGit, withTempFolder } from "./clone-git.js";
import { stashFiles } from "./stash-edits.js";
import { changesBetween, type Entry, indexInfo, type TreeChange } from "./tree-changes.js";

/** What is at a path right now. */
interface PathState {
  signature: string | null;
  /** Git's id for the content. Null unless this is a file that git can read, or a symlink where git has one. */
  sha: string | null;
}

/**
 * Updates the clone's files from one commit to another while the studio works on them. Merges uncommitted edits, or
 * stashes them if they conflict. If this is interrupted, the next operation in the clone finishes it.
 */
export async function moveFiles(dir: string, from: string, to: string, emptyTree: string): Promise<void> {
  // Skip names that can't be written as text. Also skip submodules, because they have no file.
  const changes = (await changesBetween(dir, from, to)).filter(
    ({ path, old, next }) => !/[\n\uFFFD]/.test(path) && (next ?? old)?.mode !== "160000",
  );
  if (changes.length === 0) return;
  await withTempFolder(dir, async (tempFolder) => {
    const fresh = await checkOutBeside(dir, tempFolder, "next", changes, ({ next }) => next);
    const move: Move = { dir, workshop: tempFolder, fresh, emptyTree };
    for (let left = changes; left.length > 0; ) left = await moveOnce(move, left);
  });
}

interface Move {
  dir: string;
  workshop: string;
  /** Returns where the new version of a file has been prepared. */
  fresh(path: string): string;
  emptyTree: string;
}

/** Tries to apply the changes. Returns those that must be tried again, because their file was changed meanwhile. */
async function moveOnce(move: Move, changes: readonly TreeChange[]): Promise<TreeChange[]> {
  const found = await readPaths(move.dir, changes);
  const again: TreeChange[] = [];
  const edited: TreeChange[] = [];
  for (const change of changes) {
    const { signature, sha } = found.get(change.path) ?? { signature: null, sha: null };
    if (isUpToDate(change.next, signature, sha)) continue;
    if (signature !== null && sha !== change.old?.sha) edited.push(change);
    else if (!(await replace(move.dir, change, signature, move.fresh(change.path)))) again.push(change);
  }
  if (edited.length === 0) return again;
  return [...again, ...(await mergeEdits(move, edited, found))];
}

function isUpToDate(next: Entry | null, signature: string | null, sha: string | null): boolean {
  return next ? sha === next.sha : signature === null;
}

/** Writes versions of files into a separate folder, as git would check them out. Returns a function for their paths. */
async function checkOutBeside(
  dir: string,
  tempFolder: string,
  name: string,
  changes: readonly TreeChange[],
  entryOf: (change: TreeChange) => Entry | null,
): Promise<(path: string) => string> {
  const entries = changes.flatMap((change): [string, Entry][] => {
    const entry = entryOf(change);
    return entry ? [[change.path, entry]] : [];
  });
  await mkdir(join(tempFolder, name), { recursive: true });
  const index = join(tempFolder, `${name}-index`);
  await cloneGit(dir, ["read-tree", "--empty"], { index });
  await cloneGit(dir, ["update-index", "-z", "--index-info"], { index, input: indexInfo(entries) });
  await cloneGit(dir, ["checkout-index", "-q", "-a", `--prefix=${join(tempFolder, name)}/`], { index });
  return (path) => join(tempFolder, name, path);
}

async function readPaths(dir: string, changes: readonly TreeChange[]): Promise<Map<string, PathState>> {
  const found = new Map<string, PathState>();
  const files: string[] = [];
  for (const { path, old, next } of changes) {
    const stats = await lstat(join(dir, path), { bigint: true }).catch(() => null);
    found.set(path, { signature: stats && signatureOfStats(stats), sha: null });
    if (stats?.isFile()) files.push(path);
    if (stats?.isSymbolicLink() && [old, next].some((entry) => entry?.mode === "120000"))
      found.set(path, {
        signature: signatureOfStats(stats),
        sha: await shaOfText(dir, await readlink(join(dir, path)).catch(() => "")),
      });
  }
  for (let next = 0; next < files.length; ) {
    const input = files.slice(next).join("\n");
    const { stdout } = await cloneGit(dir, ["hash-object", "--stdin-paths"], { input, check: false });
    const shas = stdout.split("\n").filter(Boolean);
    for (const [index, sha] of shas.entries()) {
      const entry = found.get(files[next + index] ?? "");
      if (entry) entry.sha = sha;
    }
    // Git stops at a file that it can't read, or that was deleted meanwhile. Continue with the file after it.
    next += shas.length + 1;
  }
  return found;
}

async function shaOfText(dir: string, text: string): Promise<string> {
  return (await cloneGit(dir, ["hash-object", "--stdin"], { input: text })).stdout.trim();
}

/** Replaces or deletes a file. Returns false if it has changed since it was last read. */
async function replace(
  dir: string,
  { path, next }: TreeChange,
  signature: string | null,
  fresh: string,
): Promise<boolean> {
  const target = join(dir, path);
  if (next) await makeRoomFor(dir, path);
  const stats = await lstat(target, { bigint: true }).catch(() => null);
  if ((stats && signatureOfStats(stats)) !== signature) return false;
  if (next) {
    await rename(fresh, target);
  } else {
    await rm(target, { recursive: true, force: true });
    await removeEmptyFolders(dir, path);
  }
  return true;
}

/** Creates the folder for a file. If a file or folder is in the way, moves it aside instead of deleting it. */
async function makeRoomFor(dir: string, path: string): Promise<void> {
  const aside = () => join(dir, ".git", `plenara-aside-${randomUUID()}`);
  for (let at = path.indexOf("/"); at > 0; at = path.indexOf("/", at + 1)) {
    const folder = join(dir, path.slice(0, at));
    const stats = await lstat(folder).catch(() => null);
    if (stats && !stats.isDirectory()) await rename(folder, aside());
  }
  const stats = await lstat(join(dir, path)).catch(() => null);
  if (stats?.isDirectory()) await rename(join(dir, path), aside());
  await mkdir(dirname(join(dir, path)), { recursive: true });
}

async function removeEmptyFolders(dir: string, path: string): Promise<void> {
  for (let folder = dirname(path); folder !== "."; folder = dirname(folder)) {
    try {
      await rmdir(join(dir, folder));
    } catch (error) {
      if (errorCode(error) !== "ENOENT") return;
    }
  }
}

async function mergeEdits(
  { dir, workshop: tempFolder, fresh, emptyTree }: Move,
  edited: readonly TreeChange[],
  found: ReadonlyMap<string, PathState>,
): Promise<TreeChange[]> {
  const base = await checkOutBeside(dir, tempFolder, `base-${randomUUID()}`, edited, ({ old }) => old);
  const signatureOf = ({ path }: TreeChange) => found.get(path)?.signature ?? null;
  const again: TreeChange[] = [];
  const lost: TreeChange[] = [];
  for (const change of edited) {
    const [mine, path] = [join(tempFolder, "mine"), change.path];
    if (!change.old || !change.next || !(await mergeFile(dir, path, mine, base(path), fresh(path))))
      lost.push(change);
    else if (!(await replace(dir, change, signatureOf(change), mine))) again.push(change);
  }
  const paths = lost.map(({ path }) => path);
  await stashFiles(dir, paths, emptyTree);
  for (const change of lost) {
    if (!(await replace(dir, change, signatureOf(change), fresh(change.path)))) again.push(change);
  }
  return again;
}

async function mergeFile(
  dir: string,
  path: string,
  mine: string,
  base: string,
  fresh: string,
): Promise<boolean> {
  try {
    await copyFile(join(dir, path), mine);
  } catch {
    return false;
  }
  return (await cloneGit(dir, ["merge-file", "-q", mine, base, fresh], { check: false })).code === 0;
}
