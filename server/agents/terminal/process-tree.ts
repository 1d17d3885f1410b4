import { readFile } from "node:fs/promises";
import { runProcess } from "../../lib/process/run-process.js";
import { wait } from "../../lib/wait.js";

/** How long a process has to end before it's killed. */
export const KILL_ESCALATE_MS = 3_000;
const KILLED_WAIT_MS = 500;
const POLL_MS = 20;
/**
 * Start times that differ by less than this count as equal, because some operating systems calculate them again for
 * each query and round them differently.
 */
const START_TIME_SLACK_MS = 1_500;

export interface TreeProcess {
  pid: number;
  parent: number;
  group: number;
  /** Distinguishes a process from a later one with the same id. */
  startedAt: number;
}

/**
 * Returns the given processes and everything that they started. Also finds processes whose parent has ended, by their
 * process group. Call this before the first signal, because children can't be found without their parents.
 */
export async function processTree(roots: readonly number[]): Promise<TreeProcess[]> {
  if (roots.length === 0) return [];
  const all = await listProcesses();
  // If there is no list of processes, as on Windows, return at least the given ones.
  return all.length > 0
    ? treeOf(all, roots)
    : roots.map((pid) => ({ pid, parent: 0, group: 0, startedAt: 0 }));
}

export function treeOf(all: readonly TreeProcess[], roots: readonly number[]): TreeProcess[] {
  const found = new Set(roots);
  for (let before = -1; before !== found.size; ) {
    before = found.size;
    for (const { pid, parent, group } of all) if (found.has(parent) || found.has(group)) found.add(pid);
  }
  return all.filter(({ pid }) => found.has(pid));
}

/** Asks the processes to end, and kills those that don't. Resolves when they are gone. */
export async function endProcesses(
  processes: readonly TreeProcess[],
  graceMs = KILL_ESCALATE_MS,
): Promise<void> {
  signalAll(processes, "SIGTERM");
  const left = await leftAfter(processes, graceMs);
  if (left.length === 0) return;
  const now = await listProcesses();
  const same = left.filter((old) => now.some((process) => isSame(old, process)));
  const stubborn = treeOf(
    now,
    same.map(({ pid }) => pid),
  );
  signalAll(stubborn, "SIGKILL");
  await leftAfter(stubborn, KILLED_WAIT_MS);
}

/** Kills a process and everything that it started, even in other process groups. */
export async function killTree(root: number): Promise<void> {
  const tree = await processTree([root]);
  signalAll(tree, "SIGKILL");
  await leftAfter(tree, KILLED_WAIT_MS);
}

function isSame(old: TreeProcess, now: TreeProcess): boolean {
  return old.pid === now.pid && Math.abs(old.startedAt - now.startedAt) < START_TIME_SLACK_MS;
}

/**
 * Signals whole groups if their leader is among the processes. This also reaches a child that was started a moment ago.
 */
function signalAll(processes: readonly TreeProcess[], name: NodeJS.Signals): void {
  const pids = new Set(processes.map(({ pid }) => pid));
  const groups = new Set(processes.map(({ group }) => group).filter((group) => pids.has(group)));
  for (const group of groups) signal(-group, name);
  for (const { pid, group } of processes) if (!groups.has(group)) signal(pid, name);
}

/** Sends a signal to a process, or to its group if `target` is negative. Returns false if it has already ended. */
export function signal(target: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(target, name);
  } catch {
    return false;
  }
}

async function leftAfter(processes: readonly TreeProcess[], limitMs: number): Promise<TreeProcess[]> {
  const deadline = Date.now() + limitMs;
  for (let left = processes; ; await wait(POLL_MS)) {
    const running = await Promise.all(left.map(({ pid }) => isRunning(pid)));
    left = left.filter((_, at) => running[at]);
    if (left.length === 0 || Date.now() >= deadline) return [...left];
  }
}

/**
 * Checks whether a process is running. An ended process still accepts signals until its parent has noticed, and some
 * parents never do.
 */
async function isRunning(pid: number): Promise<boolean> {
  if (!signal(pid, 0)) return false;
  if (process.platform !== "linux") return true;
  const stat = await readFile(`/proc/${pid}/stat`, "latin1").catch(() => "");
  return stat !== "" && !/\) [ZX] /.test(stat);
}

async function listProcesses(): Promise<TreeProcess[]> {
  const columns = ["pid", "ppid", "pgid", "stat", "lstart"].map((name) => `${name}=`).join(",");
  const { stdout } = await runProcess("ps", ["-A", "-o", columns], { env: { ...process.env, LC_ALL: "C" } });
  return stdout.split("\n").flatMap((line) => {
    const [, pid, parent, group, state, started] =
      /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\S+)\s+(.+)$/.exec(line) ?? [];
    if (!pid || !started || state?.startsWith("Z")) return [];
    return { pid: Number(pid), parent: Number(parent), group: Number(group), startedAt: Date.parse(started) };
  });
}
