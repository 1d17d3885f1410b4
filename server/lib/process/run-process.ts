import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { StringDecoder } from "node:string_decoder";
import { errorMessage } from "../log.js";
import { killGroup, spawnForm } from "./child-start.js";
import {
  DEFAULT_MAX_BYTES,
  DEFAULT_TIMEOUT_MS,
  failedToRun,
  type ProcessResult,
  type RunOptions,
} from "./process-result.js";

export type { ProcessResult } from "./process-result.js";
export { runProcessSync } from "./run-process-sync.js";

export interface RunProcessOptions extends RunOptions {
  signal?: AbortSignal;
  /** How long a program that is stopped may clean up after itself, such as lock files, before it is killed. */
  killGraceMs?: number;
  /** "latin1" gives input and output a character for each byte, for file names that are no valid UTF-8. */
  encoding?: "utf8" | "latin1";
  /** Gets the output piece by piece as it comes, and the result holds none of it. */
  take?(piece: string): void;
}

/** Standard error is for a message, so its beginning is enough. */
const MAX_STDERR_CHARACTERS = 16_000;
/** A program that ended may have left others behind that hold its output open; they are not waited for. */
const QUIET_AFTER_EXIT_MS = 500;

/** Runs a program, never through a shell, and gives what it printed and how it ended. */
export async function runProcess(
  command: string,
  args: readonly string[],
  options: RunProcessOptions = {},
): Promise<ProcessResult> {
  if (options.signal?.aborted) return failedToRun("aborted");
  const platform = options.platform ?? process.platform;
  let child: ChildProcessWithoutNullStreams;
  try {
    const form = spawnForm(command, args, platform);
    child = spawn(form.command, form.args, {
      cwd: options.cwd,
      env: options.env ?? process.env,
      stdio: "pipe",
      windowsHide: true,
      windowsVerbatimArguments: form.windowsVerbatimArguments,
      detached: platform !== "win32",
    });
  } catch (error) {
    return failedToRun(errorMessage(error));
  }
  return collect(child, platform, options);
}

function collect(
  child: ChildProcessWithoutNullStreams,
  platform: NodeJS.Platform,
  options: RunProcessOptions,
): Promise<ProcessResult> {
  const { input = "", timeoutMs = DEFAULT_TIMEOUT_MS, maxBytes = DEFAULT_MAX_BYTES, signal } = options;
  const { encoding = "utf8", killGraceMs = 0, take } = options;
  return new Promise((resolve) => {
    const decoders = { stdout: new StringDecoder(encoding), stderr: new StringDecoder("utf8") };
    const result: ProcessResult = { code: -1, stdout: "", stderr: "", timedOut: false, truncated: false };
    let bytes = 0;
    let chunks = 0;
    let isSettled = false;
    let quiet: NodeJS.Timeout | undefined;
    let lastWord: NodeJS.Timeout | undefined;

    function settle(code: number): void {
      if (isSettled) return;
      isSettled = true;
      clearTimeout(limit);
      clearTimeout(quiet);
      clearTimeout(lastWord);
      signal?.removeEventListener("abort", stop);
      for (const stream of [child.stdin, child.stdout, child.stderr]) stream.destroy();
      resolve({ ...result, code });
    }

    function stop(): void {
      if (isSettled || lastWord) return;
      if (killGraceMs === 0) {
        kill();
        return;
      }
      if (!killGroup(child.pid, platform, "SIGTERM")) child.kill("SIGTERM");
      lastWord = setTimeout(kill, killGraceMs);
    }

    function kill(): void {
      if (!killGroup(child.pid, platform)) child.kill("SIGKILL");
      settle(-1);
    }

    function settleWhenQuiet(code: number): void {
      const before = chunks;
      quiet = setTimeout(() => {
        // One more look at the pipes first: this process may have been busy for all of the time.
        setImmediate(() => (chunks === before ? settle(code) : settleWhenQuiet(code)));
      }, QUIET_AFTER_EXIT_MS);
    }

    const limit = setTimeout(() => {
      // As above: the program may have ended in time, and only the news of it is late.
      setImmediate(() => {
        if (isSettled) return;
        result.timedOut = true;
        stop();
      });
    }, timeoutMs);
    signal?.addEventListener("abort", stop, { once: true });

    child.stdout.on("data", (chunk: Buffer) => {
      if (isSettled) return;
      chunks += 1;
      bytes += chunk.length;
      if (result.truncated) return;
      if (bytes > maxBytes) {
        result.truncated = true;
        stop();
        return;
      }
      const piece = decoders.stdout.write(chunk);
      if (take) take(piece);
      else result.stdout += piece;
    });
    child.stderr.on("data", (chunk: Buffer) => {
      chunks += 1;
      if (result.stderr.length < MAX_STDERR_CHARACTERS) result.stderr += decoders.stderr.write(chunk);
    });
    child.on("error", (error) => {
      result.stderr += error.message;
      settle(-1);
    });
    // A program that was told to stop may end with any code; it still did not finish its work.
    const codeOf = (code: number | null) => (lastWord ? -1 : (code ?? -1));
    child.on("exit", (code) => settleWhenQuiet(codeOf(code)));
    child.on("close", (code) => {
      if (isSettled) return;
      result.stdout += decoders.stdout.end();
      result.stderr += decoders.stderr.end();
      settle(codeOf(code));
    });
    // A child may end without reading what it was given; its exit code says whether that matters.
    for (const stream of [child.stdin, child.stdout, child.stderr]) stream.on("error", () => undefined);
    child.stdin.end(input, encoding);
  });
}
