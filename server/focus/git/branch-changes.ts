/*
 * Works out which branch the current one is compared with, and which files differ between a commit
 * and the folder on disk. `resolveBaseBranch` tries candidate names in order and finds the commit
 * that both histories share. `listChangesSince` then joins three git listings into one sorted
 * list, with paths relative to the folder. Both only read from the repository.
 */
import { realpath } from "node:fs/promises";
import type { GitFileChange } from "../../../common/focus/git.js";
import { revisionOf } from "../../agents/git/refs.js";
import { gitRead } from "../../agents/git/run-git.js";
import { askRepo, objectNamed } from "./ask-git.js";
import { parseNumstat, sortByPath, untracked as untrackedFile } from "./parse-status.js";
import { repoLocation } from "./repo-location.js";

/**
 * A null `name` means that no candidate exists. A name without a `mergeBase` means that the branch
 * exists but shares no commit with HEAD.
 */
export interface BaseBranch {
  name: string | null;
  /** The last commit that the current branch and the base have in common. Null if there is none. */
  mergeBase: string | null;
}

const USUAL = ["main", "master", "origin/main", "origin/master"];
const DIFF = ["diff", "--no-ext-diff", "--no-textconv", "-z", "--relative", "-M"];

const REPOSITORY_MODE = "160000";

export async function resolveBaseBranch(folder: string, base?: string): Promise<BaseBranch> {
  if (!(await repoLocation(folder))) return { name: null, mergeBase: null };
  // Null before the first commit, when there is no common history yet.
  const head = await objectNamed(folder, "HEAD");
  // A base that the caller names is the only candidate, so a wrong name gives nulls instead of a
  // silent fallback to "main".
  for (const name of base === undefined ? await defaultBases(folder) : [base]) {
    if (name.startsWith("-")) continue;
    const revision = `${await revisionOf(folder, name)}^{commit}`;
    const commit = await objectNamed(folder, revision);
    if (commit === null) continue;
    if (head === null) return { name, mergeBase: null };
    const common = await askRepo(folder, ["merge-base", "--end-of-options", head, commit], 10_000);
    return { name, mergeBase: common.code === 0 ? common.stdout.trim() : null };
  }
  return { name: null, mergeBase: null };
}

async function defaultBases(folder: string): Promise<string[]> {
  const args = ["symbolic-ref", "-q", "refs/remotes/origin/HEAD"];
  const { code, stdout } = await askRepo(folder, args, 5_000);
  // For example, "refs/remotes/origin/dev" becomes "origin/dev", which is tried before the usual
  // names.
  const name = code === 0 && stdout.trim().replace(/^refs\/remotes\//, "");
  return name ? [name, ...USUAL] : USUAL;
}

export async function listChangesSince(folder: string, commit: string): Promise<GitFileChange[]> {
  const root = await realpath(folder);
  const read = async (args: readonly string[]) =>
    (await gitRead(root, args, { timeoutMs: 15_000, check: true })).stdout;
  // Comparing the commit with the working tree covers committed, staged and unstaged changes at
  // once. A diff leaves out untracked files, so they are listed separately.
  const [names, counts, untracked] = await Promise.all([
    read([...DIFF, "--raw", commit, "--"]),
    read([...DIFF, "--numstat", commit, "--"]),
    read(["ls-files", "--others", "--exclude-standard", "-z"]),
  ]);
  const countsOf = parseNumstat(counts);
  const changes: GitFileChange[] = [];
  // The loop and the `next()` calls below share this iterator. The paths they take are therefore
  // not read as records.
  const words = names.split("\0").values();
  for (const word of words) {
    // A record such as ":100644 100644 a1b2c3d 0000000 M" has two file modes, two object ids and the status letter.
    const [before, after, , , letter = ""] = word.slice(1).split(" ");
    // Renames and copies carry a similarity score, so "R100" becomes "R".
    const status = letter.slice(0, 1);
    if (!status) continue;
    const first = words.next().value ?? "";
    const isMoved = status === "R" || status === "C";
    const path = isMoved ? (words.next().value ?? "") : first;
    const isRepository = before === REPOSITORY_MODE || after === REPOSITORY_MODE;
    const lines = (!isRepository && countsOf.get(path)) || { added: null, removed: null };
    changes.push({
      path,
      status,
      ...(isMoved && { from: first }),
      ...lines,
      ...(isRepository && { isRepository }),
    });
  }
  // The output ends with a NUL, which leaves an empty last item to skip.
  for (const path of untracked.split("\0")) if (path) changes.push(untrackedFile(path, "A"));
  return sortByPath(changes);
}
