import { type ChildProcessByStdio, spawn } from "node:child_process";
import type { Readable } from "node:stream";
import { StringDecoder } from "node:string_decoder";
import { errorMessage } from "../../lib/log.js";
import { killGroup, spawnForm } from "../../lib/process/child-start.js";

export interface InstallerRun {
  end: "exited" | "timeout" | "too-much-output" | "not-started";
  /** -1 if the installer didn't exit by itself. */
  code: number;
  stdout: string;
  stderr: string;
  /** Both outputs together, in the order in which they arrived. */
  output: string;
  /** Why the installer didn't start. Empty if it did. */
  reason: string;
}

export interface InstallerOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  timeoutMs: number;
  /** The maximum size of both outputs together. */
  maxBytes?: number;
}

/**
 * How long to wait for the rest of the output after the installer has exited. Processes that it leaves running may keep
 * the output open.
 */
const DRAIN_MS = 500;

/**
 * Runs an installer or a package manager, which can take minutes. Keeps all of its output, because the reasons for a
 * failure are at the end. After the time limit, kills it together with everything that it started. Never throws.
 */
export function runInstaller(
  command: string,
  args: readonly string[],
  { cwd, env = process.env, timeoutMs, maxBytes = Number.POSITIVE_INFINITY }: InstallerOptions,
): Promise<InstallerRun> {
  const run: InstallerRun = { end: "exited", code: -1, stdout: "", stderr: "", output: "", reason: "" };
  let child: ChildProcessByStdio<null, Readable, Readable>;
  try {
    const form = spawnForm(command, args, process.platform, env);
    child = spawn(form.command, form.args, {
      cwd,
      env,
      stdio: ["ignore", "pipe", "pipe"],
      windowsHide: true,
      windowsVerbatimArguments: form.windowsVerbatimArguments,
      detached: process.platform !== "win32",
    });
  } catch (error) {
    return Promise.resolve({ ...run, end: "not-started", reason: errorMessage(error) });
  }

  return new Promise((resolve) => {
    let drain: NodeJS.Timeout | undefined;
    const settle = (outcome: Partial<InstallerRun>) => {
      clearTimeout(limit);
      clearTimeout(drain);
      child.stdout.destroy();
      child.stderr.destroy();
      resolve({ ...run, ...outcome });
    };
    const stop = (end: InstallerRun["end"]) => {
      if (!killGroup(child.pid, process.platform)) child.kill("SIGKILL");
      settle({ end });
    };
    const limit = setTimeout(() => stop("timeout"), timeoutMs);

    let bytes = 0;
    for (const stream of ["stdout", "stderr"] as const) {
      const decoder = new StringDecoder("utf8");
      child[stream].on("data", (chunk: Buffer) => {
        const text = decoder.write(chunk);
        run[stream] += text;
        run.output += text;
        bytes += chunk.length;
        if (bytes > maxBytes) stop("too-much-output");
      });
    }
    child.on("error", (error) => settle({ end: "not-started", reason: error.message }));
    child.on("exit", (code) => {
      drain = setTimeout(() => settle({ code: code ?? -1 }), DRAIN_MS);
    });
    child.on("close", (code) => settle({ code: code ?? -1 }));
  });
}
