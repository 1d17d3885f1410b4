/*
 * Runs gh with a time and size limit and reduces the outcome to an exit code, the output and a
 * mark for a missing program. Callers can tell a run that gave no answer from an ordinary failure
 * by the code -1.
 */
import { runProcess } from "../../lib/process/run-process.js";

export interface GhRun {
  /** -1 if `gh` is missing or took too long. */
  exitCode: number;
  stdout: string;
  stderr: string;
  code?: "ENOENT";
}

const LIMIT_MS = 30_000;
const MAX_BYTES = 4 * 1024 * 1024;
/**
 * Spread after the process's own variables, so these values win over any that are already set.
 */
const NO_PROMPTS = { GH_PROMPT_DISABLED: "1", NO_COLOR: "1" };

/** Runs GitHub's command line tool without any prompts. Never throws. */
export async function runGh(
  args: readonly string[],
  cwd: string,
  { timeoutMs = LIMIT_MS }: { timeoutMs?: number } = {},
): Promise<GhRun> {
  const env = { ...process.env, ...NO_PROMPTS };
  const result = await runProcess("gh", args, {
    cwd,
    env,
    timeoutMs,
    maxBytes: MAX_BYTES,
    killGraceMs: 2_000,
  });
  const { code, stdout, stderr, timedOut } = result;
  if (timedOut)
    return { exitCode: -1, stdout, stderr: `gh did not answer within ${timeoutMs / 1000} seconds` };
  if (code === -1 && /^spawn\b.* ENOENT/.test(stderr))
    return { exitCode: -1, stdout: "", stderr: "gh is not installed", code: "ENOENT" };
  // Any other -1 becomes 1, which reserves -1 for a missing gh or a timeout.
  return { exitCode: code === -1 ? 1 : code, stdout, stderr };
}
