/*
 * Lists, switches, creates and deletes the local branches of a repository. The functions that take
 * a branch name check it before they pass it to a command that changes something, and a bad name
 * throws. A refusal by git is instead returned as an outcome with `ok: false`, so callers must
 * handle both.
 */
import type { GitOutcome } from "../../../common/focus/git.js";
import { LONG_GIT_MS } from "../../agents/git/git-call.js";
import { revisionOf } from "../../agents/git/refs.js";
import { gitRead } from "../../agents/git/run-git.js";
import { gitRunPastLock } from "../../agents/git/run-past-lock.js";
import { lostBySwitching } from "../../agents/worktrees/loose-work.js";
import { GitInputError } from "../errors.js";
import { askGit, objectNamed } from "./ask-git.js";
import { outcomeOf } from "./outcome.js";
import { repoLocation } from "./repo-location.js";

/**
 * `ahead` and `behind` count commits relative to the upstream. Both are 0 if there is no upstream
 * or if it was deleted.
 */
export interface BranchInfo {
  name: string;
  current: boolean;
  upstream: string | null;
  ahead: number;
  behind: number;
  /** Whether the branch's upstream was deleted. */
  gone: boolean;
}

/** Keeps git from overwriting ignored files, because they exist only on this machine. */
export const KEEP_IGNORED = "--no-overwrite-ignore";

/**
 * Uses `lstrip=2` because the short form of a name grows to "heads/2.0" if there is also a tag
 * 2.0. NUL can't occur in a ref name, so it separates the fields.
 */
const FORMAT = "%(HEAD)%00%(refname:lstrip=2)%00%(upstream:lstrip=2)%00%(upstream:track,nobracket)";

export async function listBranches(folder: string): Promise<BranchInfo[]> {
  const args = ["for-each-ref", `--format=${FORMAT}`, "refs/heads"];
  if (!(await repoLocation(folder))) return [];
  const { stdout } = await gitRead(folder, args, { timeoutMs: 10_000, check: true });
  return stdout.split("\n").filter(Boolean).map(toBranch);
}

function toBranch(line: string): BranchInfo {
  const [head, name = "", upstream, track = ""] = line.split("\0");
  // The track "ahead 2, behind 1" gives 2 and 1. A branch level with its upstream has an empty
  // track, which gives 0 for both.
  const count = (word: string) => Number(new RegExp(`${word} (\\d+)`).exec(track)?.[1] ?? 0);
  return {
    name,
    current: head === "*",
    upstream: upstream || null,
    ahead: count("ahead"),
    behind: count("behind"),
    gone: track === "gone",
  };
}

/**
 * Throws if the name is invalid. Call this first, because some git commands would read a leading "-" as an option and a
 * leading "+" as "force".
 */
export async function assertBranchName(folder: string, name: string): Promise<void> {
  // Refuses these names without starting git, which could take them for something other than a
  // name.
  const isOdd = name === "" || name.startsWith("-") || name.startsWith("+");
  const check = ["check-ref-format", "--branch", name];
  const found = isOdd ? null : await askGit(folder, check, 5_000);
  // Also compare the output, because git replaces "@{-1}" with the name of another branch.
  if (found?.code !== 0 || found.stdout.trim() !== name)
    throw new GitInputError(`"${name}" is not a valid branch name`);
}

export async function switchBranch(folder: string, name: string): Promise<GitOutcome> {
  await assertBranchName(folder, name);
  // Must run before the switch, because commits that are on no branch are hard to find again
  // afterwards.
  const lost = await lostBySwitching(folder);
  if (lost) return { ok: false, output: `${folder} ${lost}` };
  return run(folder, ["switch", KEEP_IGNORED, "--end-of-options", name], LONG_GIT_MS);
}

export async function createBranch(folder: string, name: string, start?: string): Promise<GitOutcome> {
  await assertBranchName(folder, name);
  if (start !== undefined) await assertCommit(folder, start);
  // Without a start, git begins the new branch at the current commit.
  const from = start === undefined ? [] : ["--end-of-options", await revisionOf(folder, start)];
  return run(folder, ["switch", KEEP_IGNORED, "-c", name, ...from], LONG_GIT_MS);
}

async function assertCommit(folder: string, start: string): Promise<void> {
  // The suffix makes git follow a tag to its commit, and fail for a file or folder object.
  const isCommit = !start.startsWith("-") && (await objectNamed(folder, `${start}^{commit}`)) !== null;
  if (!isCommit) throw new GitInputError(`"${start}" is not a commit or branch`);
}

export async function deleteBranch(
  folder: string,
  name: string,
  force: boolean,
): Promise<GitOutcome & { unmerged: boolean }> {
  await assertBranchName(folder, name);
  const outcome = await run(folder, ["branch", force ? "-D" : "-d", "--end-of-options", name], 30_000);
  // The exit code doesn't tell this refusal from other failures, so the wording of git's message
  // decides.
  return { ...outcome, unmerged: !outcome.ok && outcome.output.includes("not fully merged") };
}

async function run(folder: string, args: readonly string[], timeoutMs: number): Promise<GitOutcome> {
  return outcomeOf(await gitRunPastLock(folder, args, { timeoutMs }), timeoutMs);
}
