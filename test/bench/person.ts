import { execFile } from "node:child_process";
import { existsSync, symlinkSync } from "node:fs";
import { join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { assertIsolated } from "./guard.js";
import type { Sandbox } from "./sandbox.js";

const run = promisify(execFile);

const PROGRAM = resolve(import.meta.dirname, "../../dist/cli.js");
const DEFAULT_TIMEOUT_MS = 30_000;

export interface PersonOptions {
  /** Defaults to the sandbox's home folder. */
  cwd?: string;
  /** Added to the sandbox's environment. `undefined` removes a variable. */
  env?: Record<string, string | undefined>;
  columns?: number;
  rows?: number;
}

/** A terminal with a shell, as a user has it, with `plenara` in its search path. */
export interface Person {
  /** Types a line and presses Enter. */
  enter(line: string): Promise<void>;
  /** Presses keys by their tmux names, such as "C-b" and "d", one after another. */
  press(...keys: string[]): Promise<void>;
  resize(columns: number, rows: number): Promise<void>;
  screen(): Promise<string>;
  /** Waits until the screen matches, and returns its text. */
  sees(pattern: RegExp | string, timeoutMs?: number): Promise<string>;
  /** Closes the terminal window. */
  leave(): Promise<void>;
}

let count = 0;

/** Opens the terminal in its own tmux server. Programs in the terminal don't notice that server. */
export async function openPerson(sandbox: Sandbox, options: PersonOptions = {}): Promise<Person> {
  const { cwd = sandbox.home, columns = 100, rows = 30 } = options;
  const env: NodeJS.ProcessEnv = { ...sandbox.env, PS1: "$ ", ...options.env };
  for (const name of Object.keys(env)) if (env[name] === undefined) delete env[name];
  assertIsolated(env);
  const link = join(sandbox.binDir, "plenara");
  if (!existsSync(link)) symlinkSync(PROGRAM, link);

  count += 1;
  const socket = `person${count}`;
  const tmux = async (...args: string[]) => {
    const { stdout } = await run("tmux", ["-u", "-L", socket, "-f", "/dev/null", ...args], { env });
    return stdout;
  };
  const shell = ["env", "-u", "TMUX", "-u", "TMUX_PANE", "bash", "--norc", "--noprofile"];
  const size = ["-x", String(columns), "-y", String(rows)];
  await tmux("new-session", "-d", "-s", "person", ...size, "-c", cwd, ...shell);
  await tmux("set-option", "-g", "status", "off");
  await tmux("resize-window", "-t", "person", ...size);

  const screen = () => tmux("capture-pane", "-p", "-t", "person");
  return {
    screen,
    async enter(line) {
      await tmux("send-keys", "-t", "person", "-l", line);
      await tmux("send-keys", "-t", "person", "Enter");
    },
    async press(...keys) {
      for (const key of keys) await tmux("send-keys", "-t", "person", key);
    },
    resize: async (x, y) => void (await tmux("resize-window", "-t", "person", "-x", `${x}`, "-y", `${y}`)),
    async sees(pattern, timeoutMs = DEFAULT_TIMEOUT_MS) {
      const deadline = Date.now() + timeoutMs;
      for (;;) {
        const text = await screen();
        if (typeof pattern === "string" ? text.includes(pattern) : pattern.test(text)) return text;
        if (Date.now() > deadline) throw new Error(`The terminal did not show ${pattern}:\n${text}`);
        await sleep(50);
      }
    },
    leave: async () => void (await tmux("kill-server").catch(() => undefined)),
  };
}
