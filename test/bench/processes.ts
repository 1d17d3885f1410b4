import { readdirSync, readFileSync, readlinkSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";

/** A process that was started from a test's place. */
export interface FoundProcess {
  pid: number;
  command: string;
}

/** How long a process may take to end by itself before it counts as left over. */
const ENDING_GRACE_MS = 6_000;

/** Every process id of this machine; none where there is no /proc. */
export function allProcessIds(): number[] {
  try {
    return readdirSync("/proc").map(Number).filter(Number.isInteger);
  } catch {
    return [];
  }
}

/**
 * The processes that belong to a place. Its path is unique and stands in the environment of all that was
 * started there, so it also finds what left its process group or lost its parent.
 */
export function processesOf(root: string, candidates = allProcessIds()): FoundProcess[] {
  const found: FoundProcess[] = [];
  for (const pid of candidates) {
    if (pid === process.pid) continue;
    const command = commandOf(pid);
    // A process without a command line has ended and waits for its parent, or belongs to the kernel.
    if (!command) continue;
    const belongs =
      readProc(pid, "environ").includes(root) ||
      command.includes(root) ||
      workingFolder(pid).startsWith(root);
    if (belongs) found.push({ pid, command });
  }
  return found;
}

/** Waits for processes that are just ending, and gives those that stay. */
export async function processesThatStay(look: () => FoundProcess[]): Promise<FoundProcess[]> {
  const deadline = Date.now() + ENDING_GRACE_MS;
  let left = look();
  while (left.length > 0 && Date.now() < deadline) {
    await sleep(20);
    left = look();
  }
  return left;
}

export function killProcesses(processes: readonly { pid: number }[]): void {
  for (const { pid } of processes) signalQuietly(pid, "SIGKILL");
}

/** A negative id reaches the whole process group. Someone who is gone already is no error. */
export function signalQuietly(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal);
  } catch {
    // Ended in the meantime.
  }
}

export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch {
    return false;
  }
  // A zombie still takes signals, though nothing of it runs any more.
  return !/^\d+ \(.*\) Z/s.test(readProc(pid, "stat"));
}

export function parentOf(pid: number): number {
  const afterName = readProc(pid, "stat").split(") ").at(-1) ?? "";
  return Number(afterName.split(" ")[1] ?? 0);
}

/** Program and arguments; empty once it has ended. */
export function commandOf(pid: number): string {
  return readProc(pid, "cmdline").replaceAll("\0", " ").trim();
}

/** The name that the kernel shows, which a program can set: a terminal server is "tmux: server". */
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
