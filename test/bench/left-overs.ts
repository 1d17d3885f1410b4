import {
  allProcessIds,
  type FoundProcess,
  killProcesses,
  nameOf,
  parentOf,
  processesOf,
  processesThatStay,
} from "./processes.js";
import { leftOverError, listOpenSandboxes, type Sandbox } from "./sandbox.js";

/**
 * Fails the test that left a process running. Ignores processes that ran before the test, because they were started for
 * the whole file. Also ignores terminals, because they end with the file's sandbox.
 */
export function watchForLeftOvers(fileSandbox: Sandbox) {
  let known = new Set<number>();
  let before: readonly Sandbox[] = [];
  let running = 0;

  return {
    testBegins(): void {
      running += 1;
      // Tests that run in parallel are checked together when the last one ends.
      if (running > 1) return;
      known = new Set(allProcessIds());
      before = listOpenSandboxes();
    },

    async testEnds(): Promise<void> {
      running -= 1;
      if (running > 0) return;
      const opened = listOpenSandboxes().filter((sandbox) => !sandbox.forFile && !before.includes(sandbox));
      const closed = await Promise.allSettled(opened.reverse().map((sandbox) => sandbox.close()));
      const left = await processesThatStay(() => newProcesses(fileSandbox, known));
      killProcesses(left);
      if (left.length > 0) throw leftOverError(left);
      for (const result of closed) if (result.status === "rejected") throw result.reason;
    },
  };
}

function newProcesses(sandbox: Sandbox, known: ReadonlySet<number>): FoundProcess[] {
  const found = processesOf(
    sandbox.root,
    allProcessIds().filter((pid) => !known.has(pid)),
  );
  return found.filter(({ pid }) => !isInTerminal(pid));
}

/** Whether a process is a tmux server or was started by one. */
function isInTerminal(pid: number): boolean {
  for (let at = pid; at > 1; at = parentOf(at)) {
    if (nameOf(at) === "tmux: server") return true;
  }
  return false;
}
