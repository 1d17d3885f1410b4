import type { GitOutcome } from "../../../common/focus/git.js";
import type { ProcessResult } from "../../lib/process/run-process.js";

/**
 * Converts the result of a git command for the user. Doesn't throw if the command failed, because the user needs git's
 * message.
 */
export function outcomeOf({ code, stdout, stderr, timedOut }: ProcessResult, limitMs: number): GitOutcome {
  if (timedOut) {
    const output = `Git did not finish within ${Math.round(limitMs / 1000)} seconds and was stopped.`;
    return { ok: false, output, timedOut };
  }
  return { ok: code === 0, output: `${stdout}${stderr}`.trim() };
}
