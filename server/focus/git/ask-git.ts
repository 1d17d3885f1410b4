import { gitRead } from "../../agents/git/run-git.js";
import type { ProcessResult } from "../../lib/process/run-process.js";

/**
 * Runs a git command that may answer "no" with its exit code. Throws if git didn't start or took too long, because that
 * is no answer.
 */
export async function askGit(
  folder: string,
  args: readonly string[],
  timeoutMs: number,
): Promise<Pick<ProcessResult, "code" | "stdout">> {
  const { code, stdout } = await ask(folder, args, timeoutMs);
  return { code, stdout };
}

/** Git's exit code for fatal errors. Lower codes are answers, such as 1 for "no". */
const FATAL = 128;

/** Like `askGit`, for a folder that is known to be in a repository. So every fatal error throws. */
export async function askRepo(
  ...[folder, args, timeoutMs]: Parameters<typeof askGit>
): ReturnType<typeof askGit> {
  const { code, stdout, stderr } = await ask(folder, args, timeoutMs);
  if (code >= FATAL) throw new Error(stderr.trim() || `git ${args[0]} failed`);
  return { code, stdout };
}

async function ask(folder: string, args: readonly string[], timeoutMs: number): Promise<ProcessResult> {
  const result = await gitRead(folder, args, { timeoutMs });
  if (result.code !== -1) return result;
  throw new Error(result.stderr.trim() || `Git did not answer within ${timeoutMs / 1000} seconds.`);
}

/** Returns the id of the object that a name refers to. Null if there is none. */
export async function objectNamed(folder: string, name: string): Promise<string | null> {
  const args = ["rev-parse", "--verify", "-q", "--end-of-options", name];
  const { code, stdout } = await askRepo(folder, args, 5_000);
  return code === 0 ? stdout.trim() : null;
}
