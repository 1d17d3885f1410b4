import { join } from "node:path";
import type { GitStatus } from "../../../common/focus/git.js";
import { gitRead } from "../../agents/git/run-git.js";
import { entryExists } from "../../lib/file-there.js";
import type { ProcessResult } from "../../lib/process/run-process.js";
import { SharedRuns } from "../../lib/shared-runs.js";
import { EMPTY_STATUS, parseNumstat, parseStatus } from "./parse-status.js";
import { type RepoLocation, repoLocation } from "./repo-location.js";

const LIMIT_MS = 15_000;
const STATUS = [
  "status",
  "--porcelain=v2",
  "-z",
  "--branch",
  "--ahead-behind",
  "--untracked-files=all",
  "--find-renames",
  "--",
  ".",
];
const COUNTS = ["diff", "--no-ext-diff", "--no-textconv", "--numstat", "-z", "--relative"];
/**
 * Lists all staged files of the repository. A moved file is listed under both names, because the old one may be outside
 * the folder.
 */
const ALL_STAGED = [
  ...[
    "diff",
    "--no-ext-diff",
    "--no-textconv",
    "--cached",
    "--name-only",
    "--no-relative",
    "--no-renames",
    "-z",
  ],
];

const runs = new SharedRuns<GitStatus>();

export async function readWorkingTreeStatus(folder: string): Promise<GitStatus> {
  const location = await repoLocation(folder);
  if (!location) return EMPTY_STATUS;
  return runs.ask(location.realRoot, () => readStatus(location));
}

async function readStatus({ realRoot, prefix, gitDir }: RepoLocation): Promise<GitStatus> {
  const read = (args: readonly string[]) => gitRead(realRoot, args, { timeoutMs: LIMIT_MS });
  const [status, staged, unstaged, outside, lock, merging] = await Promise.all([
    read(STATUS),
    read([...COUNTS, "--cached", "-M"]),
    read(COUNTS),
    prefix ? read(ALL_STAGED) : null,
    entryExists(join(gitDir, "index.lock")),
    entryExists(join(gitDir, "MERGE_HEAD")),
  ]);
  // Throw if git has failed, because an empty result would look like a folder without changes.
  for (const result of [status, outside]) if (result && result.code !== 0) throw refusalOf(result);
  const counts = { staged: parseNumstat(staged.stdout), unstaged: parseNumstat(unstaged.stdout) };
  const stagedOutside = outside ? countOutside(outside.stdout, prefix) : 0;
  return { ...(await parseStatus(status.stdout, { prefix, ...counts })), lock, merging, stagedOutside };
}

function refusalOf({ timedOut, stderr }: ProcessResult): Error {
  const said = timedOut ? `Git did not answer within ${LIMIT_MS / 1000} seconds.` : stderr.trim();
  return new Error(said || "git status failed");
}

function countOutside(output: string, prefix: string): number {
  return output.split("\0").filter((path) => path !== "" && !path.startsWith(prefix)).length;
}
