import type { ProcessResult } from "../../lib/process/run-process.js";
import { wait } from "../../lib/wait.js";
import type { AsyncGitOptions } from "./git-call.js";
import { gitRun } from "./run-git.js";

const PATIENCE_MS = 2_000;
const RETRY_MS = 50;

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

/** Git's own line about a lock that another git holds; null when that was not the trouble. */
export function lockRefusal({ code, stderr }: ProcessResult): string | null {
  return code === 0 ? null : (/^.*\.lock': File exists.*$/m.exec(stderr)?.[0].trim() ?? null);
}
