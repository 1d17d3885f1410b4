import { readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { entryExists } from "../../lib/file-there.js";
import { isFresh } from "../../lib/fresh.js";
import { logWarning } from "../../lib/log.js";
import { wait } from "../../lib/wait.js";
import { cloneGit, TEMP_PREFIX } from "./clone-git.js";
import { beginMove, type CloneState, emptyTreeOf, endMove, readCloneState } from "./clone-state.js";
import { moveFiles } from "./move-files.js";
import { stashFiles } from "./stash-edits.js";

/**
 * After this time, a lock file counts as abandoned. A younger one may belong to a git process that has outlived its
 * server.
 */
const DEAD_LOCK_MS = 60_000;
const RECHECK_AFTER_MS = 250;

const UNFINISHED = ["rebase-merge", "rebase-apply", "sequencer"];
const UNFINISHED_HEADS = ["MERGE_HEAD", "CHERRY_PICK_HEAD", "REVERT_HEAD", "REBASE_HEAD"];

/** Repairs whatever a killed server, an older version or the user left unfinished. Keeps uncommitted edits. */
export async function repairClone(dir: string, { deadLockMs = DEAD_LOCK_MS } = {}): Promise<void> {
  const git = join(dir, ".git");
  await clearLocks(git, deadLockMs);
  await removeLeftovers(git);
  const state = await readCloneState(dir);
  const left = await findUnfinished(git);
  if (state.branch === null || left.length > 0) await abortUnfinished(dir, state, left);
  await finishMove(dir);
}

/** Finishes an interrupted update of the files, and moves the branch to the new commit. */
export async function finishMove(dir: string): Promise<void> {
  const { move, branch, head } = await readCloneState(dir);
  if (!move) return;
  // If the user has committed in the clone in the meantime, skip this update of the files, because the next fetch
  // repeats it.
  if (head === null || head === move.from || head === move.to) {
    await moveFiles(dir, move.from, move.to, await emptyTreeOf(dir));
    const before = head ?? "0".repeat(move.to.length);
    const ref = `refs/heads/${branch}`;
    if (head !== move.to) await cloneGit(dir, ["update-ref", "-m", "plenara: update", ref, move.to, before]);
    await cloneGit(dir, ["reset", "-q"]);
  }
  await endMove(dir);
}

async function clearLocks(git: string, deadLockMs: number): Promise<void> {
  for (;;) {
    let isHeld = false;
    for (const path of await locksIn(git)) {
      const stats = await stat(path).catch(() => null);
      if (!stats) continue;
      if (isFresh(stats.mtimeMs, deadLockMs)) isHeld = true;
      else await rm(path, { force: true });
    }
    if (!isHeld) return;
    await wait(RECHECK_AFTER_MS);
  }
}

async function locksIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const locks = entries
    .filter((entry) => entry.isFile() && entry.name.endsWith(".lock"))
    .map((entry) => join(folder, entry.name));
  // Skip the folders with git's objects, whose names have two characters, and our own temporary folders. Neither have
  // lock files.
  const folders = entries.filter(
    (entry) => entry.isDirectory() && !/^(?:[0-9a-f]{2}$|plenara-)/.test(entry.name),
  );
  const below = await Promise.all(folders.map((entry) => locksIn(join(folder, entry.name))));
  return [...locks, ...below.flat()];
}

/**
 * Deletes the temporary folders of killed processes. Keeps files that were moved aside, because the user may need them.
 */
async function removeLeftovers(git: string): Promise<void> {
  const names = await readdir(git);
  const left = names.filter((name) => name.startsWith(TEMP_PREFIX));
  for (const name of left) await rm(join(git, name), { recursive: true, force: true });
}

async function findUnfinished(git: string): Promise<string[]> {
  const names = [...UNFINISHED, ...UNFINISHED_HEADS];
  const found = await Promise.all(names.map((name) => entryExists(join(git, name))));
  return names.filter((_, index) => found[index]);
}

async function abortUnfinished(dir: string, state: CloneState, left: readonly string[]): Promise<void> {
  const git = join(dir, ".git");
  const branch = state.branch ?? (await branchToReturnTo(git, state));
  logWarning("dna-git", `the design repository was left in the middle of something; back on ${branch}`);
  const target = state.local.get(branch) ?? state.head;
  // Stash the files with a merge conflict, then restore them, because they contain both sides with markers between
  // them.
  const listed = await cloneGit(dir, ["ls-files", "-u", "-z"]);
  const conflicts = listed.stdout.split("\0").flatMap((line) => line.split("\t")[1] ?? []);
  const unmerged = [...new Set(conflicts)];
  const emptyTree = await emptyTreeOf(dir);
  await stashFiles(dir, unmerged, emptyTree);
  if (target) {
    const start = state.head ?? target;
    const kept = await filesAt(dir, start, unmerged);
    for (const path of unmerged) {
      if (kept.has(path)) await cloneGit(dir, ["checkout", "-q", "-f", start, "--", path]);
      else await rm(join(dir, path), { force: true });
    }
    await beginMove(dir, start, target);
  }
  await cloneGit(dir, ["symbolic-ref", "HEAD", `refs/heads/${branch}`]);
  for (const name of left) await rm(join(git, name), { recursive: true, force: true });
}

async function filesAt(dir: string, commit: string, paths: readonly string[]): Promise<Set<string>> {
  if (paths.length === 0) return new Set();
  const { stdout } = await cloneGit(dir, ["ls-tree", "-r", "-z", "--name-only", commit, "--", ...paths]);
  return new Set(stdout.split("\0").filter(Boolean));
}

/** Returns the branch that was being rebased. If there is none, prefers one that the remote also has. */
async function branchToReturnTo(git: string, { local, remote }: CloneState): Promise<string> {
  for (const folder of ["rebase-merge", "rebase-apply"]) {
    const name = await readFile(join(git, folder, "head-name"), "utf8").catch(() => "");
    const branch = name.trim().replace(/^refs\/heads\//, "");
    if (local.has(branch)) return branch;
  }
  const branches = [...local.keys()];
  return branches.find((name) => remote.has(name)) ?? branches[0] ?? "main";
}
