import { readdirSync, readFileSync, readlinkSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";

/** A process that was started in a test's sandbox. */
export interface FoundProcess {
  pid: number;
  command: string;
}

/** How long a process may take to end by itself before it counts as left over. */
const ENDING_GRACE_MS = 6_000;

/** Returns the ids of all processes on this machine. Empty on systems without `/proc`. */
export function allProcessIds(): number[] {
  try {
    return readdirSync("/proc").map(Number).filter(Number.isInteger);
  } catch {
    return [];
  }
}

/**
 * Returns the processes of a sandbox. The sandbox's path is unique, and everything that was started there has it in its
 * environment. So this also finds processes that have left their process group or lost their parent.
 */
export function processesOf(root: string, candidates = allProcessIds()): FoundProcess[] {
  const found: FoundProcess[] = [];
  for (const pid of candidates) {
    if (pid === process.pid) continue;
    const command = commandOf(pid);
    // A process without a command line belongs to the kernel, or has ended and waits for its parent.
    if (!command) continue;
    const belongs =
      readProc(pid, "environ").includes(root) ||
      command.includes(root) ||
      workingFolder(pid).startsWith(root);
    if (belongs) found.push({ pid, command });
  }
  return found;
}

/** Waits for processes that are just ending, and returns those that don't end. */
export async function processesThatStay(find: () => FoundProcess[]): Promise<FoundProcess[]> {
  const deadline = Date.now() + ENDING_GRACE_MS;
  let left = find();
  while (left.length > 0 && Date.now() < deadline) {
    await sleep(20);
    left = find();
  }
  return left;
}

export function killProcesses(processes: readonly { pid: number }[]): void {
  for (const { pid } of processes) signalQuietly(pid, "SIGKILL");
}

/** Sends a signal. A negative id means the whole process group. Ignores processes that have already ended. */
export function signalQuietly(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal);
  } catch {
    // It has ended in the meantime.
  }
}

export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch {
    return false;
  }
  // A zombie still accepts signals, although it has ended.
  return !/^\d+ \(.*\) Z/s.test(readProc(pid, "stat"));
}

export function parentOf(pid: number): number {
  const afterName = readProc(pid, "stat").split(") ").at(-1) ?? "";
  return Number(afterName.split(" ")[1] ?? 0);
}

/** Returns the program and its arguments. Empty if the process has ended. */
export function commandOf(pid: number): string {
  return readProc(pid, "cmdline").replaceAll("\0", " ").trim();
}

/** Returns the name that the kernel shows. A program can set it: that of a tmux server is "tmux: server". */
export function nameOf(pid: number): string {
  return readProc(pid, "comm").trim();
}

function readProc(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, "latin1");
  } catch {
    return "";
  }
}

function workingFolder(pid: number): string {
  try {
    return readlinkSync(`/proc/${pid}/cwd`);
  } catch {
    return "";
  }
}
