import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { closeSync, openSync } from "node:fs";
import { devNull } from "node:os";
import { StringDecoder } from "node:string_decoder";
import { errorCode } from "../file-error.js";
import { targetExists } from "../file-there.js";
import { errorMessage } from "../log.js";
import { killGroup, spawnForm } from "./child-start.js";
import {
  DEFAULT_MAX_BYTES,
  DEFAULT_TIMEOUT_MS,
  failedToRun,
  missingFolder,
  type ProcessResult,
  type RunOptions,
} from "./process-result.js";

export type { ProcessResult } from "./process-result.js";
export { runProcessSync } from "./run-process-sync.js";

export interface RunProcessOptions extends RunOptions {
  signal?: AbortSignal;
  /** How long a stopped program may clean up, for example its lock files, before it is killed. */
  killGraceMs?: number;
  /** "latin1" uses one character per byte for input and output. Needed for file names that aren't valid UTF-8. */
  encoding?: "utf8" | "latin1";
  /** Receives the output piece by piece. The result's `stdout` then stays empty. */
  take?(piece: string): void;
  /** Receives each line of the output as soon as it is complete. */
  onLine?(line: string): void;
  /** Called before the process group is killed. Needed to also kill processes that have left the group. */
  kill?(pid: number): Promise<void>;
  /** Open file descriptors of this process that the program must not inherit. */
  withheld?: readonly number[];
}

/** Only the start of standard error is kept, which is enough for a message. */
const MAX_STDERR_CHARACTERS = 16_000;
/**
 * A program that has ended may have started others that keep its output open. If the output is silent for this long, we
 * stop waiting for it.
 */
const QUIET_AFTER_EXIT_MS = 500;

/**
 * Runs a program and returns its output and how it ended. The program gets the arguments unchanged, even if Windows has
 * to start it through cmd.exe.
 */
export async function runProcess(
  command: string,
  args: readonly string[],
  options: RunProcessOptions = {},
): Promise<ProcessResult> {
  // Don't wait if the program must not inherit some files, because their numbers could belong to other files
  // afterwards.
  const slot = options.withheld?.length ? undefined : waitToStart();
  if (slot) await slot;
  if (options.signal?.aborted) return failedToRun("aborted");
  const platform = options.platform ?? process.platform;
  let child: ChildProcessWithoutNullStreams;
  try {
    const form = spawnForm(command, args, platform, options.env);
    const spawnOptions = {
      cwd: options.cwd,
      env: options.env ?? process.env,
      windowsHide: true,
      windowsVerbatimArguments: form.windowsVerbatimArguments,
      detached: platform !== "win32",
    };
    child = options.withheld?.length
      ? withholding(options.withheld, (stdio) => spawn(form.command, form.args, { ...spawnOptions, stdio }))
      : spawn(form.command, form.args, { ...spawnOptions, stdio: "pipe" });
  } catch (error) {
    return failedToRun(errorMessage(error));
  }
  return collect(child, platform, options);
}

const waitingToStart: (() => void)[] = [];
let isStarting = false;

/**
 * Makes programs start one by one, each in another round of the event loop, because each start blocks it for
 * milliseconds. Undefined if the caller can start at once.
 */
function waitToStart(): Promise<void> | undefined {
  if (isStarting) return new Promise((resolve) => waitingToStart.push(resolve));
  isStarting = true;
  setImmediate(letNextStart);
  return undefined;
}

function letNextStart(): void {
  const begin = waitingToStart.shift();
  isStarting = begin !== undefined;
  if (!begin) return;
  begin();
  setImmediate(letNextStart);
}

type Stdio = ("pipe" | "ignore" | number)[];

/**
 * Starts a program that doesn't inherit these files. A file can't be closed for the program alone, so the program gets
 * an empty one under the same number.
 */
function withholding(
  files: readonly number[],
  start: (stdio: Stdio) => ChildProcess,
): ChildProcessWithoutNullStreams {
  const empty = openSync(devNull, "r");
  try {
    const numbers = Array.from({ length: Math.max(...files) + 1 }, (_, number) => number);
    const child = start(
      numbers.map((number) => (number < 3 ? "pipe" : files.includes(number) ? empty : "ignore")),
    );
    if (!hasPipes(child)) throw new Error("The program could not be started.");
    return child;
  } finally {
    closeSync(empty);
  }
}

function hasPipes(child: ChildProcess): child is ChildProcessWithoutNullStreams {
  return !!child.stdin && !!child.stdout && !!child.stderr;
}

async function startFailure(error: Error, folder: string | undefined): Promise<string> {
  const isFolderGone = folder && errorCode(error) === "ENOENT" && !(await targetExists(folder));
  return isFolderGone ? missingFolder(folder) : error.message;
}

function collect(
  child: ChildProcessWithoutNullStreams,
  platform: NodeJS.Platform,
  options: RunProcessOptions,
): Promise<ProcessResult> {
  const { input = "", timeoutMs = DEFAULT_TIMEOUT_MS, maxBytes = DEFAULT_MAX_BYTES, signal } = options;
  const { encoding = "utf8", killGraceMs = 0, take, onLine } = options;
  return new Promise((resolve) => {
    const decoders = { stdout: new StringDecoder(encoding), stderr: new StringDecoder("utf8") };
    const result: ProcessResult = { code: -1, stdout: "", stderr: "", timedOut: false, truncated: false };
    let bytes = 0;
    let chunks = 0;
    let isSettled = false;
    let hasFailed = false;
    let quiet: NodeJS.Timeout | undefined;
    let lastWord: NodeJS.Timeout | undefined;
    let line = "";

    function tellLines(piece: string): void {
      const lines = (line + piece).split("\n");
      line = lines.pop() ?? "";
      for (const each of lines) onLine?.(each);
    }

    function settle(code: number): void {
      if (isSettled) return;
      isSettled = true;
      if (line !== "") onLine?.(line);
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
      if (options.kill && child.pid) void options.kill(child.pid).then(killRest, killRest);
      else killRest();
    }

    function killRest(): void {
      if (!killGroup(child.pid, platform)) child.kill("SIGKILL");
      settle(-1);
    }

    function settleWhenQuiet(code: number): void {
      const before = chunks;
      quiet = setTimeout(() => {
        // Check the pipes once more first, because this process may have been busy all the time.
        setImmediate(() => (chunks === before ? settle(code) : settleWhenQuiet(code)));
      }, QUIET_AFTER_EXIT_MS);
    }

    const limit = setTimeout(() => {
      // Check for the program's end once more first, because this process may have been too busy to notice it.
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
      if (onLine) tellLines(piece);
      if (take) take(piece);
      else result.stdout += piece;
    });
    child.stderr.on("data", (chunk: Buffer) => {
      chunks += 1;
      if (result.stderr.length < MAX_STDERR_CHARACTERS) result.stderr += decoders.stderr.write(chunk);
    });
    child.on("error", (error) => {
      hasFailed = true;
      void startFailure(error, options.cwd).then((reason) => {
        if (!isSettled) result.stderr += reason;
        settle(-1);
      });
    });
    // Ignore the exit code of a program that was stopped. It may be 0, although the program didn't finish its work.
    const codeOf = (code: number | null) => (lastWord ? -1 : (code ?? -1));
    child.on("exit", (code) => settleWhenQuiet(codeOf(code)));
    child.on("close", (code) => {
      if (isSettled || hasFailed) return;
      result.stdout += decoders.stdout.end();
      result.stderr += decoders.stderr.end();
      settle(codeOf(code));
    });
    // Ignore errors of the pipes. A child may end without reading its input, and its exit code shows whether that
    // matters.
    for (const stream of [child.stdin, child.stdout, child.stderr]) stream.on("error", () => undefined);
    child.stdin.end(input, encoding);
  });
}
