import { gitRead } from "../../agents/git/run-git.js";
import type { ProcessResult } from "../../lib/process/run-process.js";

/** Asks what git may deny. One that was stopped, or did not start, has denied nothing, and that is an error. */
export async function askGit(
  folder: string,
  args: readonly string[],
  timeoutMs: number,
): Promise<Pick<ProcessResult, "code" | "stdout">> {
  const { code, stdout } = await ask(folder, args, timeoutMs);
  return { code, stdout };
}

/** Git ends like this when it could not answer. Where there is a repository, its "no" is a lower number. */
const FATAL = 128;

/** The same where a repository is known to be, and each failure is one. */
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

/** The object that a name stands for; null when there is none. */
export async function objectNamed(folder: string, name: string): Promise<string | null> {
  const args = ["rev-parse", "--verify", "-q", "--end-of-options", name];
  const { code, stdout } = await askRepo(folder, args, 5_000);
  return code === 0 ? stdout.trim() : null;
}
