import { leftOverError, type Place, placesOpen } from "./place.js";
import {
  allProcessIds,
  type FoundProcess,
  killProcesses,
  nameOf,
  parentOf,
  processesOf,
  processesThatStay,
} from "./processes.js";

/**
 * Blames each process that is left over on the test that left it. What ran before a test (started for the whole
 * file) is not its business, nor are terminals, which end with the file's place.
 */
export function watchForLeftOvers(filePlace: Place) {
  let known = new Set<number>();
  let before: readonly Place[] = [];
  let running = 0;

  return {
    testBegins(): void {
      running += 1;
      // Tests that run side by side are judged together, when the last of them ends.
      if (running > 1) return;
      known = new Set(allProcessIds());
      before = placesOpen();
    },

    async testEnds(): Promise<void> {
      running -= 1;
      if (running > 0) return;
      const opened = placesOpen().filter((place) => !place.forFile && !before.includes(place));
      const closed = await Promise.allSettled(opened.reverse().map((place) => place.close()));
      const left = await processesThatStay(() => newProcesses(filePlace, known));
      killProcesses(left);
      if (left.length > 0) throw leftOverError(left);
      for (const result of closed) if (result.status === "rejected") throw result.reason;
    },
  };
}

function newProcesses(place: Place, known: ReadonlySet<number>): FoundProcess[] {
  const found = processesOf(
    place.root,
    allProcessIds().filter((pid) => !known.has(pid)),
  );
  return found.filter(({ pid }) => !isInTerminal(pid));
}

/** Whether a process is a terminal server or runs below one. */
function isInTerminal(pid: number): boolean {
  for (let at = pid; at > 1; at = parentOf(at)) {
    if (nameOf(at) === "tmux: server") return true;
  }
  return false;
}
