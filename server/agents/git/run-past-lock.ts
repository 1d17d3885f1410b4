import { stat } from "node:fs/promises";
import { localDateString, localTimeString, todayDateString } from "../../../common/time/clock.js";
import type { ProcessResult } from "../../lib/process/run-process.js";
import { wait } from "../../lib/wait.js";
import type { AsyncGitOptions } from "./git-call.js";
import { gitRun } from "./run-git.js";

const PATIENCE_MS = 2_000;
const RETRY_MS = 50;
/** For so long a lock is mostly that of a git at work. */
const BUSY_MS = 60_000;

/**
 * Runs a command that needs the index of a checkout somebody works in. Editors and agents run git all the time,
 * and each run holds the index for a moment.
 */
export async function gitRunPastLock(
  folder: string,
  args: readonly string[],
  options: AsyncGitOptions = {},
): Promise<ProcessResult> {
  const deadline = Date.now() + PATIENCE_MS;
  for (;;) {
    const result = await gitRun(folder, args, options);
    if (lockRefusal(result) === null || Date.now() >= deadline) return result;
    await wait(RETRY_MS);
  }
}

/** Why another git keeps a checkout locked, or has left it so: whoever was killed takes no lock away. */
export interface HeldLock {
  reason: "checkoutBusy" | "checkoutNotReady";
  error: string;
}

/**
 * Null when git speaks of no lock. How old it is says only so much: a commit keeps it while its hooks run. So the file is left
 * for a person to delete.
 */
export async function heldLock(said: string): Promise<HeldLock | null> {
  const line = lockLine(said);
  if (line === null) return null;
  const end = line.lastIndexOf("': File exists");
  const path = line.slice(line.lastIndexOf("'", end - 1) + 1, end);
  const since = (await stat(path).catch(() => null))?.mtime;
  if (!since || Date.now() - since.getTime() < BUSY_MS) return { reason: "checkoutBusy", error: line };
  const day = localDateString(since) === todayDateString() ? "" : `${localDateString(since)}, `;
  const error =
    `A git has kept ${path} since ${day}${localTimeString(since)}. ` +
    "If none is at work there any more, delete that file.";
  return { reason: "checkoutNotReady", error };
}

/** Git's own line about a lock that another git holds; null when that was not the trouble. */
export function lockRefusal({ code, stderr }: ProcessResult): string | null {
  return code === 0 ? null : lockLine(stderr);
}

function lockLine(said: string): string | null {
  return /^.*\.lock': File exists.*$/m.exec(said)?.[0].trim() ?? null;
}
