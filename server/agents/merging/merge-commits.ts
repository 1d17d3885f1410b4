import { mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { log } from "../../lib/log.js";
import { findRepository } from "../../store/trust/git-scan/git-folders.js";
import { WRONG_USAGE } from "../git/git-call.js";
import { listWorktrees } from "../git/refs.js";
import { GitCommandError, gitRead, gitRun, withRepoLock } from "../git/run-git.js";
import { withTemporaryIndex } from "../git/temporary-index.js";
import { mergeMemoryFile } from "../memory/merge-memory-file.js";
import { isConflictOutput, isMemoryPath } from "./merge-conflicts.js";
import { tryMerge } from "./try-merge.js";

const MAX_LISTING_BYTES = 64 * 1024 * 1024;
const MAX_BYTES = 32 * 1024 * 1024;

/** The result of a merge. If there are conflicts, the files in the tree contain conflict markers. */
interface MergedTree {
  tree: string;
  /**
   * Whether there were no conflicts. `conflicts` may be empty in spite of conflicts: git lists no file if it can't say
   * where one belongs, because the other side has split its folder.
   */
  isClean: boolean;
  conflicts: Side[];
}

/** A file's version on one side of a conflict. `stage` is 2 for our side and 3 for theirs. */
interface Side {
  path: string;
  mode: string;
  id: string;
  stage: number;
}

/** The result of a merge without conflicts, for `commitMerge`. */
interface CleanMerge {
  tree: string;
  /** Whether the user's settings want all commits to be signed. */
  isSigned: boolean;
}

/**
 * Merges two commits, and returns the resulting tree or the files with conflicts. Doesn't use a checkout, because
 * somebody's files could be in the way there, and an interrupted merge would leave it partly updated. Resolves
 * conflicts in memory files by the rules of their formats.
 */
export async function mergeCommits(
  folder: string,
  ours: string,
  theirs: string,
): Promise<CleanMerge | { files: string[] }> {
  const [merged, signing] = await Promise.all([
    mergeTrees(folder, ours, theirs),
    gitRead(folder, ["config", "--type=bool", "commit.gpgSign"]),
  ]);
  const paths = [...new Set(merged.conflicts.map(({ path }) => path))];
  const others = paths.filter((path) => !isMemoryPath(path));
  const canJoin = merged.isClean || (paths.length > 0 && others.length === 0);
  const tree = canJoin ? await resolveMemoryConflicts(folder, merged, paths) : null;
  return tree === null
    ? { files: others.length > 0 ? others : paths }
    : { tree, isSigned: signing.stdout.trim() === "true" };
}

/** Creates a merge commit from the result of `mergeCommits`, without moving any branch. */
export async function commitMerge(
  folder: string,
  { tree, isSigned }: CleanMerge,
  parents: readonly string[],
  message: string,
): Promise<string> {
  const sign = isSigned ? ["-S"] : [];
  const args = ["commit-tree", ...sign, tree, ...parents.flatMap((parent) => ["-p", parent]), "-m", message];
  return (await gitRun(folder, args, { check: true })).stdout.trim();
}

async function mergeTrees(folder: string, ours: string, theirs: string): Promise<MergedTree> {
  const args = ["merge-tree", "--write-tree", "-z", "--no-messages", "--end-of-options", ours, theirs];
  const result = await gitRun(folder, args, { maxBytes: MAX_LISTING_BYTES });
  if (result.code === WRONG_USAGE) return mergeInFolder(folder, ours, theirs);
  if (result.code !== 0 && result.code !== 1) throw new GitCommandError(args, result);
  const [tree = "", ...conflicts] = result.stdout.split("\0");
  return { tree, isClean: result.code === 0, conflicts: sidesIn(conflicts) };
}

function sidesIn(lines: readonly string[]): Side[] {
  return lines.filter(Boolean).map((line) => {
    const [mode = "", id = "", stage] = line.split(/[ \t]/, 3);
    return { mode, id, stage: Number(stage), path: line.slice(line.indexOf("\t") + 1) };
  });
}

/** Returns the tree after resolving all conflicts in memory files. Null if that isn't possible. */
async function resolveMemoryConflicts(
  folder: string,
  { tree, conflicts }: MergedTree,
  paths: readonly string[],
): Promise<string | null> {
  if (paths.length === 0) return tree;
  return withTemporaryIndex(async (indexFile) => {
    const options = { check: true, indexFile } as const;
    await gitRun(folder, ["read-tree", tree], options);
    for (const path of paths) {
      const sides = [2, 3].map((stage) => conflicts.find((one) => one.path === path && one.stage === stage));
      const [ours, theirs] = await Promise.all(sides.map((side) => textOf(folder, side)));
      const input = ours == null || theirs == null ? null : await mergeMemoryFile(path, ours, theirs);
      if (input === null) {
        log("worktree", `could not auto-merge ${path}; handing the conflict back`);
        return null;
      }
      const write = ["hash-object", "-w", "--stdin", "--path", path];
      const id = (await gitRun(folder, write, { check: true, input })).stdout.trim();
      const entry = `${sides.find(Boolean)?.mode ?? "100644"},${id},${path}`;
      await gitRun(folder, ["update-index", "--add", "--cacheinfo", entry], options);
    }
    return (await gitRun(folder, ["write-tree"], options)).stdout.trim();
  });
}

/** Returns the text of a file on one side. Empty if this side deleted the file. Null if it can't be read completely. */
async function textOf(folder: string, side: Side | undefined): Promise<string | null> {
  if (!side) return "";
  const { code, stdout } = await gitRead(folder, ["cat-file", "blob", side.id], { maxBytes: MAX_BYTES });
  return code === 0 ? stdout : null;
}

const FOLDER_PREFIX = "plenara-base-";

/**
 * Git before 2.38 can only merge in a checkout, so create a temporary one. It has no branch, because a branch would
 * stay checked out if the checkout were left behind.
 */
async function mergeInFolder(repo: string, ours: string, theirs: string): Promise<MergedTree> {
  const folder = await mkdtemp(join(tmpdir(), FOLDER_PREFIX));
  try {
    const add = ["worktree", "add", "--quiet", "--detach", "--end-of-options", folder, ours];
    await gitRun(repo, add, { check: true });
    const failed = await tryMerge(folder, theirs, ["--no-commit", "--no-ff"]);
    if (failed && !isConflictOutput(failed.output)) throw failed.error;
    const { stdout } = await gitRead(folder, ["ls-files", "--unmerged", "-z"], { check: true });
    await gitRun(folder, ["add", "--all"], { check: true });
    const tree = (await gitRun(folder, ["write-tree"], { check: true })).stdout.trim();
    return { tree, isClean: !failed, conflicts: sidesIn(stdout.split("\0")) };
  } finally {
    await removeFolder(repo, folder);
  }
}

async function removeFolder(repo: string, folder: string): Promise<void> {
  // Pass `--force` twice, because git locks a worktree until all its files exist.
  await gitRun(repo, ["worktree", "remove", "--force", "--force", folder]).catch(() => undefined);
  await rm(folder, { recursive: true, force: true });
}

/** Removes temporary worktrees that a server left behind when it stopped during a merge. */
export async function removeLeftMerges(repo: string): Promise<void> {
  const { folders } = await findRepository(repo);
  const names = folders ? await readdir(join(folders.commonDir, "worktrees")).catch(() => []) : [];
  if (!names.some((name) => name.startsWith(FOLDER_PREFIX))) return;
  await withRepoLock(repo, async () => {
    for (const { path } of await listWorktrees(repo)) {
      if (basename(path).startsWith(FOLDER_PREFIX)) await removeFolder(repo, path);
    }
  });
}
