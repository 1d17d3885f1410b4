import { setImmediate as nextTurn } from "node:timers/promises";

const SLICE_MS = 10;

/**
 * For long computations: the terminals of all agents run on the same thread and want their turn. Use it as
 * `if (slice.isOver()) await slice.next();` wherever a loop can pause.
 */
export function threadSlices() {
  let end = Date.now() + SLICE_MS;
  return {
    isOver: () => Date.now() >= end,
    async next(): Promise<void> {
      await ownTurn();
      end = Date.now() + SLICE_MS;
    },
  };
}

/** Goes through the steps of a long computation. */
export async function inSlices<Result>(steps: Generator<void, Result>): Promise<Result> {
  const slice = threadSlices();
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
    if (slice.isOver()) await slice.next();
  }
}

let last = Promise.resolve();

/** Of several that want the thread at once, each waits for a turn of its own. */
function ownTurn(): Promise<void> {
  last = last.then(() => nextTurn());
  return last;
}

/** Starting a process holds the thread for milliseconds. */
export const turnToStart = ownTurn;
