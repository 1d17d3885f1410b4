import { chmod, lstat, mkdir, realpath, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { FILES_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";
import { folderOf, type GitPath, onDisk, terminated, textOf } from "../git-path.js";
import type { Change } from "./changes.js";
import { ignoredAmong, isIgnoreFile } from "./compare.js";
import { looksInto } from "./look-at.js";
import { removeAddedFiles } from "./remove-added-files.js";
import { SnapshotError, type StoreGit } from "./store-git.js";

const RESTORE_MS = 60_000;
const MAX_NAMES = 3;

/**
 * Takes back what changed in the folder since a snapshot. Gives the changes that were the turn's to take back, and the
 * files that stay.
 * They are listed by the ignore rules of now: a file that is ignored now is in no snapshot, and would be lost.
 */
export async function takeBack(git: StoreGit, ref: string, changes: readonly Change[]): Promise<Change[]> {
  const root = await realpath(git.workdir);
  const left: GitPath[] = [];
  const taken = new Set<Change>();
  async function bringBack(some: readonly Change[]): Promise<void> {
    left.push(...(await undo(git, root, ref, some)));
    for (const change of some) taken.add(change);
  }

  // What was ignored then is not the turn's either, so the rules come first, those of outer folders before others.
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
  // Those that stay are named too: the folder is not quite as it was.
  return changes.filter((change) => taken.has(change) || (change.stays && known.includes(change)));
}

export async function bringFileBack(
  git: StoreGit,
  ref: string,
  path: GitPath,
  assertUnchanged: () => Promise<void>,
): Promise<void> {
  const found = await looksInto(git.workdir)(path);
  if (found !== "nothing" && found !== "file")
    throw new SnapshotError(`Something else stands in the place of ${textOf(path)}. Move it away first.`);
  await assertUnchanged();
  await writeFilesOf(git, ref, [{ status: found === "file" ? "M" : "D", path }]);
}

const depthOf = (path: GitPath) => path.split("/").length;

/** Gives the paths at which something stands in the way. */
async function undo(
  git: StoreGit,
  root: string,
  ref: string,
  changes: readonly Change[],
): Promise<GitPath[]> {
  const added = changes.filter(({ status }) => status === "A").map(({ path }) => path);
  const left = await removeAddedFiles(root, added);
  const wanted = changes.filter(({ status }) => status !== "A");
  const lookAt = looksInto(root);
  const found = await mapSideBySide(wanted, FILES_AT_ONCE, ({ path }) => lookAt(path));
  // What lies where a file is missing, or a folder in its place, is in no snapshot, and git would write over it.
  const isFree = ({ status }: Change, at: number) =>
    found[at] === "nothing" || (found[at] === "file" && status === "M");
  await writeFilesOf(git, ref, wanted.filter(isFree));
  const barred = wanted.filter((change, at) => !isFree(change, at));
  return [...left, ...barred.map(({ path }) => path)];
}

/** On the disk of the folder, where moving takes no room. */
const ASIDE = ".plenara-restore";

/**
 * Git removes each file before it writes it, and on a full disk that would be all. So all are written aside first. By an
 * index of its own: `git restore` compares each file with each path, and takes minutes for thousands.
 */
async function writeFilesOf(git: StoreGit, ref: string, changes: readonly Change[]): Promise<void> {
  if (changes.length === 0) return;
  const index = "index-then";
  const { workdir } = git;
  const aside = join(workdir, ASIDE);
  await rm(aside, { recursive: true, force: true });
  try {
    await mkdir(aside);
    // No git sees it, should it outlive a server that is killed.
    await writeFile(join(aside, ".gitignore"), "*\n");
    await git.step("restore", ["read-tree", ref], { index });
    await git.step("restore", ["checkout-index", "-z", `--prefix=${ASIDE}/files/`, "--stdin"], {
      index,
      timeoutMs: RESTORE_MS,
      encoding: "latin1",
      input: terminated(changes.map(({ path }) => path)),
    });
    const files = join(aside, "files");
    await mapSideBySide(changes, FILES_AT_ONCE, async ({ path, status }) => {
      if (status === "M") await givePermissions(onDisk(files, path), await modeOf(onDisk(workdir, path)));
    });
    await mapSideBySide(changes, FILES_AT_ONCE, async ({ path }) => {
      if (path.includes("/")) await mkdir(onDisk(workdir, folderOf(path)), { recursive: true });
      await rename(onDisk(files, path), onDisk(workdir, path));
    });
  } finally {
    await rm(aside, { recursive: true, force: true });
  }
  await rm(join(git.dir, index));
}

/** Null for what is no plain file. */
async function modeOf(file: string | Buffer): Promise<number | null> {
  const stats = await lstat(file).catch(() => null);
  return stats?.isFile() ? stats.mode & 0o777 : null;
}

/** Git records only whether a file can be run. Who may read it stays as it was: it may hold a key. */
async function givePermissions(file: string | Buffer, before: number | null): Promise<void> {
  const now = await modeOf(file);
  if (before === null || now === null) return;
  const mode = now & 0o100 ? before | ((before & 0o444) >> 2) : before & ~0o111;
  if (mode !== now) await chmod(file, mode);
}
