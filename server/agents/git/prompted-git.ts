import { spawn, spawnSync } from "node:child_process";
import { errorCode } from "../../lib/file-error.js";
import { errorMessage } from "../../lib/log.js";
import type { ProcessResult } from "../../lib/process/run-process.js";
import { endProcesses, processTree } from "../terminal/process-tree.js";

interface PromptedOptions {
  cwd: string;
  env: NodeJS.ProcessEnv;
  timeoutMs: number;
}

const KILL_GRACE_MS = 2_000;

/** Runs git in the user's terminal, so that it can ask for credentials there. The result then lacks git's output. */
export function runPromptedGit(args: readonly string[], options: PromptedOptions): Promise<ProcessResult> {
  return new Promise((resolve) => {
    let timedOut = false;
    const { timeoutMs, ...context } = options;
    const child = spawn("git", args, { ...context, stdio: "inherit" });
    const limit = setTimeout(() => {
      timedOut = true;
      void endTree(child.pid);
    }, timeoutMs);
    const finish = (code: number | null, stderr = "") => {
      clearTimeout(limit);
      resolve(resultOf(timedOut ? null : code, timedOut, stderr));
    };
    child.on("error", (error) => finish(null, error.message));
    child.on("exit", (code) => finish(code));
  });
}

export function runPromptedGitSync(args: readonly string[], options: PromptedOptions): ProcessResult {
  const { timeoutMs, ...context } = options;
  const run = spawnSync("git", args, {
    ...context,
    stdio: "inherit",
    timeout: timeoutMs,
    killSignal: "SIGKILL",
  });
  const timedOut = errorCode(run.error) === "ETIMEDOUT";
  const reason = run.error && !timedOut ? errorMessage(run.error) : "";
  return resultOf(run.status, timedOut, reason);
}

function resultOf(code: number | null, timedOut: boolean, stderr: string): ProcessResult {
  return { code: code ?? -1, stdout: "", stderr, timedOut, truncated: false };
}

/**
 * Ends git and its child processes one by one. They can't have their own process group, because git can only read input
 * in the terminal's foreground group.
 */
async function endTree(root: number | undefined): Promise<void> {
  if (root !== undefined) await endProcesses(await processTree([root]), KILL_GRACE_MS);
}
