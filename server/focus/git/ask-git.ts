import { gitRead } from "../../agents/git/run-git.js";
import type { ProcessResult } from "../../lib/process/run-process.js";

/** Asks what git may deny. One that was stopped, or did not start, has denied nothing, and that is an error. */
export async function askGit(
  folder: string,
  args: readonly string[],
  timeoutMs: number,
): Promise<Pick<ProcessResult, "code" | "stdout">> {
  const { code, stdout, stderr } = await gitRead(folder, args, { timeoutMs });
  if (code === -1) throw new Error(stderr.trim() || `Git did not answer within ${timeoutMs / 1000} seconds.`);
  return { code, stdout };
}
