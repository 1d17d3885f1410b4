import { realpath } from "node:fs/promises";
import type { GitFileChange } from "../../../common/focus/git.js";
import { revisionOf } from "../../agents/git/refs.js";
import { gitRead } from "../../agents/git/run-git.js";
import { askGit } from "./ask-git.js";
import { parseNumstat, sortByPath } from "./parse-status.js";

export interface BaseBranch {
  name: string | null;
  /** Where the current branch left it; null when they have nothing in common. */
  mergeBase: string | null;
}

const USUAL = ["main", "master", "origin/main", "origin/master"];
const DIFF = ["diff", "--no-ext-diff", "--no-textconv", "-z", "--relative", "-M"];

export async function resolveBaseBranch(folder: string, base?: string): Promise<BaseBranch> {
  for (const name of base === undefined ? await defaultBases(folder) : [base]) {
    if (name.startsWith("-")) continue;
    const revision = `${await revisionOf(folder, name)}^{commit}`;
    const args = ["rev-parse", "--verify", "-q", "--end-of-options", revision];
    const commit = await askGit(folder, args, 5_000);
    if (commit.code !== 0) continue;
    const fork = ["merge-base", "--end-of-options", "HEAD", commit.stdout.trim()];
    const common = await askGit(folder, fork, 10_000);
    return { name, mergeBase: common.code === 0 ? common.stdout.trim() : null };
  }
  return { name: null, mergeBase: null };
}

async function defaultBases(folder: string): Promise<string[]> {
  const args = ["symbolic-ref", "-q", "refs/remotes/origin/HEAD"];
  const { code, stdout } = await askGit(folder, args, 5_000);
  const name = code === 0 && stdout.trim().replace(/^refs\/remotes\//, "");
  return name ? [name, ...USUAL] : USUAL;
}

export async function listChangesSince(folder: string, commit: string): Promise<GitFileChange[]> {
  const root = await realpath(folder);
  const read = async (args: readonly string[]) =>
    (await gitRead(root, args, { timeoutMs: 15_000, check: true })).stdout;
  const [names, counts, untracked] = await Promise.all([
    read([...DIFF, "--name-status", commit, "--"]),
    read([...DIFF, "--numstat", commit, "--"]),
    read(["ls-files", "--others", "--exclude-standard", "-z"]),
  ]);
  const countsOf = parseNumstat(counts);
  const changes: GitFileChange[] = [];
  const words = names.split("\0").values();
  for (const word of words) {
    const status = word.slice(0, 1);
    if (!status) continue;
    const first = words.next().value ?? "";
    const isMoved = status === "R" || status === "C";
    const path = isMoved ? (words.next().value ?? "") : first;
    const lines = countsOf.get(path) ?? { added: null, removed: null };
    changes.push({ path, status, ...(isMoved && { from: first }), ...lines });
  }
  for (const path of untracked.split("\0"))
    if (path) changes.push({ path, status: "A", added: null, removed: null });
  return sortByPath(changes);
}
