import { spawn } from "node:child_process";
import { runProcess } from "../../lib/process/run-process.js";
import { endProcesses, processTree } from "../terminal/process-tree.js";
import { filterTerminalEnv } from "../terminal/terminal-env.js";
import { LineReader } from "./run-state.js";

export interface CommandEnd {
  /** Null if a signal ended the command, or if it didn't start. */
  code: number | null;
  /** Why the command didn't start. */
  error?: string;
}

export interface ShellCommand {
  pid: number | undefined;
  /** Resolves when the command has ended. What it left running is being stopped by then. */
  ended: Promise<CommandEnd>;
  /** Stops the command and everything that it started. Resolves when all of that is gone. */
  end(): Promise<void>;
}

/** How long the processes have to end by themselves before they are killed. */
const KILL_GRACE_MS = 3_000;
/** How many times to search for processes to stop, because new ones may start while the others are being stopped. */
const SWEEPS = 3;

/** Runs a command line of the user's project in the system's shell, in its own process group. */
export function runShellCommand(
  command: string,
  cwd: string,
  onLines: (lines: readonly string[]) => void,
): ShellCommand {
  const child = spawn(command, {
    cwd,
    env: filterTerminalEnv(process.env),
    shell: true,
    stdio: ["ignore", "pipe", "pipe"],
    detached: process.platform !== "win32",
    windowsHide: true,
  });
  for (const stream of [child.stdout, child.stderr]) {
    const reader = new LineReader();
    stream.setEncoding("utf8");
    stream.on("data", (piece: string) => onLines(reader.read(piece)));
    stream.on("close", () => onLines(reader.end()));
    stream.on("error", () => undefined);
  }

  const { pid } = child;
  let ending: Promise<void> | undefined;
  const end = () => {
    ending ??= pid === undefined ? Promise.resolve() : endTree(pid);
    return ending;
  };
  const ended = new Promise<CommandEnd>((resolve) => {
    child.on("error", ({ message }) => resolve({ code: null, error: message }));
    child.on("exit", (code) => {
      resolve({ code });
      void end();
    });
  });
  return { pid, ended, end };
}

async function endTree(pid: number): Promise<void> {
  if (process.platform === "win32") {
    await runProcess("taskkill", ["/pid", String(pid), "/T", "/F"]);
    return;
  }
  for (let sweep = 0; sweep < SWEEPS; sweep += 1) {
    const processes = await processTree([pid]);
    if (processes.length === 0) return;
    await endProcesses(processes, KILL_GRACE_MS);
  }
}
