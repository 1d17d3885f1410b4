import type { GitOutcome } from "../../../common/focus/git.js";
import { gitRunPastLock } from "../../agents/git/run-past-lock.js";
import { askGit } from "./ask-git.js";
import { outcomeOf } from "./outcome.js";
import { readWorkingTreeStatus } from "./status.js";

const LIMIT_MS = 30_000;
/** Writing the files of a large folder takes long, and half of them would be left when git is stopped. */
const FILES_MS = 1_800_000;
const COMMIT_MS = 600_000;

export function stagePaths(folder: string, paths: readonly string[]): Promise<GitOutcome> {
  return runOn(folder, ["add", "-A"], paths);
}

/** Of a renamed file the old name goes along: left alone, it would stay staged as deleted. */
export async function unstagePaths(folder: string, paths: readonly string[]): Promise<GitOutcome> {
  const { staged } = await readWorkingTreeStatus(folder);
  const origins = staged.flatMap(({ path, status, from }) =>
    status === "R" && from !== undefined && paths.includes(path) ? [from] : [],
  );
  const head = await askGit(folder, ["rev-parse", "--verify", "-q", "HEAD"], 5_000);
  // Only before the first commit, since it would take known files out of the next one.
  const unstage = head.code === 1 ? ["rm", "--cached", "-q", "-r"] : ["restore", "--staged"];
  return runOn(folder, unstage, [...new Set([...paths, ...origins])]);
}

export function discardPaths(folder: string, paths: readonly string[]): Promise<GitOutcome> {
  return runOn(folder, ["restore"], paths, FILES_MS);
}

async function runOn(
  folder: string,
  command: readonly string[],
  paths: readonly string[],
  timeoutMs = LIMIT_MS,
): Promise<GitOutcome> {
  const args = ["--literal-pathspecs", ...command, "--", ...paths];
  return outcomeOf(await gitRunPastLock(folder, args, { timeoutMs }), timeoutMs);
}

export async function commitIndex(folder: string, message: string, amend: boolean): Promise<GitOutcome> {
  const args = ["commit", "-F", "-", ...(amend ? ["--amend"] : [])];
  return outcomeOf(await gitRunPastLock(folder, args, { input: message, timeoutMs: COMMIT_MS }), COMMIT_MS);
}

/** Whether the last commit is on the remote already, so that amending it would change what others have. */
export async function isPublished(folder: string): Promise<boolean> {
  const args = ["merge-base", "--is-ancestor", "HEAD", "@{upstream}"];
  return (await askGit(folder, args, 10_000)).code === 0;
}
