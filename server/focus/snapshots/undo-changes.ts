import { chmod, lstat, mkdir, realpath, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { folderOf, type GitPath, nulSeparated, onDisk, textOf } from "../git-path.js";
import type { Change } from "./changes.js";
import { createPathCheck } from "./check-path.js";
import { ignoredAmong, isIgnoreFile } from "./compare.js";
import { removeAddedFiles } from "./remove-added-files.js";
import { SnapshotError, type StoreGit } from "./store-git.js";

const RESTORE_MS = 60_000;
const MAX_NAMES = 3;

/**
 * Undoes the changes in the folder since a snapshot. Returns those changes, and the files that it keeps because they
 * are older. `changes` must not contain files that git ignores now, because their current content isn't in any snapshot
 * and would be lost.
 */
export async function undoChanges(git: StoreGit, ref: string, changes: readonly Change[]): Promise<Change[]> {
  const root = await realpath(git.workdir);
  const left: GitPath[] = [];
  const taken = new Set<Change>();
  async function bringBack(some: readonly Change[]): Promise<void> {
    left.push(...(await undo(git, root, ref, some)));
    for (const change of some) taken.add(change);
  }

  // Restore the `.gitignore` files first, from outer to inner folders, because files that were ignored when the
  // snapshot was taken must stay too.
  const rules = changes.filter(({ path, stays }) => isIgnoreFile(path) && !stays);
  await bringBack(rules.filter(({ status }) => status !== "A"));
  const added = rules.filter(({ status }) => status === "A");
  for (const rule of added.sort((a, b) => depthOf(a.path) - depthOf(b.path))) {
    if (!(await ignoredAmong(git, [rule])).has(rule.path)) await bringBack([rule]);
  }
  const others = changes.filter((change) => !rules.includes(change));
  const ignored = rules.length > 0 ? await ignoredAmong(git, others) : new Set();
  const known = others.filter(({ path }) => !ignored.has(path));
  await bringBack(known.filter(({ stays }) => !stays));

  if (left.length > 0) {
    const names = left.slice(0, MAX_NAMES).map(textOf).join(", ");
    const more = left.length > MAX_NAMES ? ` and ${left.length - MAX_NAMES} more` : "";
    throw new SnapshotError(`Everything was restored except ${names}${more}`);
  }
  // Also return the files that stay, because they make the folder differ from the snapshot.
  return changes.filter((change) => taken.has(change) || (change.stays && known.includes(change)));
}

export async function restoreSnapshotFile(
  git: StoreGit,
  ref: string,
  path: GitPath,
  assertUnchanged: () => Promise<void>,
): Promise<void> {
  const found = await createPathCheck(git.workdir)(path);
  if (found !== "nothing" && found !== "file")
    throw new SnapshotError(`Something else is at ${textOf(path)}. Move it away first.`);
  await assertUnchanged();
  await restoreFiles(git, ref, [{ status: found === "file" ? "M" : "D", path }]);
}

const depthOf = (path: GitPath) => path.split("/").length;

/**
 * Undoes some changes. Returns the paths for which that wasn't possible, for example because another file or folder is
 * in the way.
 */
async function undo(
  git: StoreGit,
  root: string,
  ref: string,
  changes: readonly Change[],
): Promise<GitPath[]> {
  const added = changes.filter(({ status }) => status === "A").map(({ path }) => path);
  const left = await removeAddedFiles(root, added);
  const wanted = changes.filter(({ status }) => status !== "A");
  const checkPath = createPathCheck(root);
  const found = await mapInParallel(wanted, FILES_AT_ONCE, ({ path }) => checkPath(path));
  // Don't restore a deleted file if there is something new at its path, or a file that a folder has replaced. What is
  // there now isn't in any snapshot, and would be lost.
  const isFree = ({ status }: Change, at: number) =>
    found[at] === "nothing" || (found[at] === "file" && status === "M");
  await restoreFiles(git, ref, wanted.filter(isFree));
  const barred = wanted.filter((change, at) => !isFree(change, at));
  return [...left, ...barred.map(({ path }) => path)];
}

/**
 * Restored files are first written to this folder. It is in the working folder, so that it is on the same disk and
 * moving the files needs no space.
 */
const ASIDE = ".plenara-restore";

/**
 * Restores files from a snapshot. First writes all of them to another folder, because git deletes each file before
 * writing it, and they would be lost on a full disk. Doesn't use `git restore`, because that takes minutes for
 * thousands of files.
 */
async function restoreFiles(git: StoreGit, ref: string, changes: readonly Change[]): Promise<void> {
  if (changes.length === 0) return;
  const index = "index-then";
  const { workdir } = git;
  const aside = join(workdir, ASIDE);
  await rm(aside, { recursive: true, force: true });
  try {
    await mkdir(aside);
    // Hide the folder from git, in case the server is killed and leaves it behind.
    await writeFile(join(aside, ".gitignore"), "*\n");
    await git.step("restore", ["read-tree", ref], { index });
    await git.step("restore", ["checkout-index", "-z", `--prefix=${ASIDE}/files/`, "--stdin"], {
      index,
      timeoutMs: RESTORE_MS,
      encoding: "latin1",
      input: nulSeparated(changes.map(({ path }) => path)),
    });
    const files = join(aside, "files");
    await mapInParallel(changes, FILES_AT_ONCE, async ({ path, status }) => {
      if (status === "M") await givePermissions(onDisk(files, path), await modeOf(onDisk(workdir, path)));
    });
    await mapInParallel(changes, FILES_AT_ONCE, async ({ path }) => {
      if (path.includes("/")) await mkdir(onDisk(workdir, folderOf(path)), { recursive: true });
      await rename(onDisk(files, path), onDisk(workdir, path));
    });
  } finally {
    await rm(aside, { recursive: true, force: true });
  }
  await rm(join(git.dir, index));
}

/** Returns a file's permissions. Null if it isn't a regular file. */
async function modeOf(file: string | Buffer): Promise<number | null> {
  const stats = await lstat(file).catch(() => null);
  return stats?.isFile() ? stats.mode & 0o777 : null;
}

/**
 * Gives a restored file the permissions that it had before, because it may contain a key. Git only stores whether a
 * file is executable.
 */
async function givePermissions(file: string | Buffer, before: number | null): Promise<void> {
  const now = await modeOf(file);
  if (before === null || now === null) return;
  const mode = now & 0o100 ? before | ((before & 0o444) >> 2) : before & ~0o111;
  if (mode !== now) await chmod(file, mode);
}
