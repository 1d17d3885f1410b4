import { join } from "node:path";
import type { GitStatus } from "../../../common/focus/git.js";
import { gitRead } from "../../agents/git/run-git.js";
import { entryExists } from "../../lib/file-there.js";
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

const runs = new SharedRuns<GitStatus>();

/** What differs in the working folder. */
export async function readWorkingTreeStatus(folder: string): Promise<GitStatus> {
  const location = await repoLocation(folder);
  if (!location) return EMPTY_STATUS;
  return runs.ask(location.realRoot, () => readStatus(location));
}

async function readStatus({ realRoot, prefix, gitDir }: RepoLocation): Promise<GitStatus> {
  const read = (args: readonly string[]) => gitRead(realRoot, args, { timeoutMs: LIMIT_MS });
  const [status, staged, unstaged, lock] = await Promise.all([
    read(STATUS),
    read([...COUNTS, "--cached", "-M"]),
    read(COUNTS),
    entryExists(join(gitDir, "index.lock")),
  ]);
  if (status.code !== 0) {
    // An empty answer would look like a folder without changes.
    const said = status.timedOut
      ? `Git did not answer within ${LIMIT_MS / 1000} seconds.`
      : status.stderr.trim();
    throw new Error(said || "git status failed");
  }
  const counts = { staged: parseNumstat(staged.stdout), unstaged: parseNumstat(unstaged.stdout) };
  return { ...(await parseStatus(status.stdout, { prefix, ...counts })), lock };
}
