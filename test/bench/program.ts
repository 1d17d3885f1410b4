import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { assertIsolated } from "./guard.js";
import { signalQuietly } from "./processes.js";
import type { Sandbox } from "./sandbox.js";

const PROGRAM = resolve(import.meta.dirname, "../../dist/cli.js");

export interface ProgramOptions {
  /** Standard input. `startProgram` keeps it open for more. */
  input?: string;
  /** Added to the sandbox's environment. `undefined` removes a variable. */
  env?: Record<string, string | undefined>;
  /** Defaults to the sandbox's home folder. */
  cwd?: string;
  /** After this time, the program is killed and the call fails. */
  timeoutMs?: number;
  /** A script for Node to run instead of the built program. */
  program?: string;
  /** A program to run instead of Node. It gets only the arguments. */
  command?: string;
}

export interface ProgramResult {
  /** Null if a signal ended the program. */
  code: number | null;
  signal: NodeJS.Signals | null;
  stdout: string;
  stderr: string;
}

/** A program that keeps running. It ends with its sandbox at the latest. */
export interface RunningProgram {
  pid: number;
  child: ChildProcess;
  stdout(): string;
  stderr(): string;
  /** Writes to its standard input. */
  write(text: string): void;
  /** Waits until the combined output matches. Throws if the program ends or the time runs out first. */
  waitForOutput(pattern: RegExp | string, timeoutMs?: number): Promise<void>;
  /**
   * Resolves when the program has ended and its output has been read. Waits at most a second for the rest of the
   * output.
   */
  ended: Promise<ProgramResult>;
  /** Sends SIGTERM, as when a user ends the program. */
  stop(): Promise<ProgramResult>;
  /** Sends SIGKILL to the whole process group, as in a crash. */
  kill(): Promise<ProgramResult>;
}

const DEFAULT_TIMEOUT_MS = 60_000;
const OUTPUT_GRACE_MS = 1_000;

/** Runs the command line program until it ends. */
export async function runProgram(
  sandbox: Sandbox,
  args: readonly string[],
  options: ProgramOptions = {},
): Promise<ProgramResult> {
  const running = startProgram(sandbox, args, options);
  running.child.stdin?.end();
  const timeoutMs = options.timeoutMs ?? DEFAULT_TIMEOUT_MS;
  const result = await withTimeLimit(running.ended, timeoutMs);
  if (result) return result;
  const { stdout, stderr } = await running.kill();
  throw new Error(`"${args.join(" ")}" did not end within ${timeoutMs} ms.\n${stdout}${stderr}`);
}

/** Starts the command line program and keeps it running. */
export function startProgram(
  sandbox: Sandbox,
  args: readonly string[],
  options: ProgramOptions = {},
): RunningProgram {
  const program = options.program ?? PROGRAM;
  if (!existsSync(program)) throw new Error(`${program} is missing: run "npm run build" first.`);
  const env = mergeEnvironment(sandbox.env, options.env ?? {});
  assertIsolated(env);

  const { command = process.execPath } = options;
  const child = spawn(command, options.command ? [...args] : [program, ...args], {
    cwd: options.cwd ?? sandbox.home,
    env,
    // Its own process group, so that its children can be ended with it.
    detached: true,
    stdio: "pipe",
  });
  const output = { stdout: "", stderr: "" };
  for (const name of ["stdout", "stderr"] as const) {
    child[name].setEncoding("utf8").on("data", (text: string) => {
      output[name] += text;
    });
  }
  // A program may end without reading its input.
  child.stdin.on("error", () => {});
  if (options.input) child.stdin.write(options.input);

  const ended = new Promise<ProgramResult>((settle, fail) => {
    child.once("error", fail);
    child.once("close", (code, signal) => settle({ code, signal, ...output }));
    // A process that the program left behind may keep the outputs open forever.
    child.once("exit", (code, signal) => {
      setTimeout(() => settle({ code, signal, ...output }), OUTPUT_GRACE_MS).unref();
    });
  });
  ended.catch(() => {});
  const pid = child.pid ?? 0;
  const kill = () => {
    if (pid > 0) signalQuietly(-pid, "SIGKILL");
    return ended;
  };
  sandbox.onClose(async () => {
    if (child.exitCode === null && child.signalCode === null) await kill();
  });

  return {
    pid,
    child,
    ended,
    stdout: () => output.stdout,
    stderr: () => output.stderr,
    write: (text) => void child.stdin.write(text),
    async waitForOutput(pattern, timeoutMs = DEFAULT_TIMEOUT_MS) {
      const deadline = Date.now() + timeoutMs;
      const fits = () => {
        const text = output.stdout + output.stderr;
        return typeof pattern === "string" ? text.includes(pattern) : pattern.test(text);
      };
      while (!fits()) {
        const over = child.exitCode !== null || child.signalCode !== null;
        if (over) await ended;
        if (fits()) return;
        if (over || Date.now() > deadline) {
          const reason = over ? "The program ended" : `${timeoutMs} ms passed`;
          throw new Error(`${reason} without the output ${pattern}:\n${output.stdout}${output.stderr}`);
        }
        await sleep(10);
      }
    },
    stop() {
      child.kill("SIGTERM");
      return ended;
    },
    kill,
  };
}

export function mergeEnvironment(
  base: Record<string, string>,
  more: Record<string, string | undefined>,
): Record<string, string> {
  const merged: Record<string, string> = {};
  for (const [name, value] of Object.entries({ ...base, ...more })) {
    if (value !== undefined) merged[name] = value;
  }
  return merged;
}

/** Undefined if the time runs out first. */
async function withTimeLimit<T>(work: Promise<T>, limitMs: number): Promise<T | undefined> {
  const timer = new AbortController();
  try {
    return await Promise.race([work, sleep(limitMs, undefined, { signal: timer.signal })]);
  } finally {
    timer.abort();
  }
}
