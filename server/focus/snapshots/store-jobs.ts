import { setImmediate as nextTurn } from "node:timers/promises";
import { KeyedQueue } from "../../lib/keyed-queue.js";

interface Upkeep {
  ending: AbortController;
  done: Promise<unknown>;
}

/** By the store's folder, for which there may be two objects while a session changes its working folder. */
const queue = new KeyedQueue();
/** How many jobs of each store are not done. */
const open = new Map<string, number>();
const upkeep = new Map<string, Upkeep>();
process.once("exit", () => {
  for (const { ending } of upkeep.values()) ending.abort();
});

/** Runs the jobs of a store one after another. Upkeep ends for them. */
export function inTurn<T>(store: string, job: () => Promise<T>): Promise<T> {
  return counted(store, async () => {
    await endUpkeep(store);
    return job();
  });
}

/** As `inTurn`, for a job that only reads and so goes on beside upkeep. */
export function readInTurn<T>(store: string, job: () => Promise<T>): Promise<T> {
  return counted(store, job);
}

/** Begins upkeep when no job is left, and lets the signal end it for the next that changes something. */
export async function whenIdle<T>(store: string, job: (signal: AbortSignal) => Promise<T>): Promise<T> {
  for (;;) {
    const begun = await queue.run(store, async () => {
      // Whoever waited for the job before may have another.
      await nextTurn();
      if (open.has(store)) return null;
      await endUpkeep(store);
      const ending = new AbortController();
      const done = job(ending.signal).finally(() => upkeep.delete(store));
      upkeep.set(store, { ending, done });
      return { done };
    });
    if (begun) return begun.done;
  }
}

async function counted<T>(store: string, job: () => Promise<T>): Promise<T> {
  open.set(store, (open.get(store) ?? 0) + 1);
  try {
    return await queue.run(store, job);
  } finally {
    const left = (open.get(store) ?? 0) - 1;
    if (left > 0) open.set(store, left);
    else open.delete(store);
  }
}

async function endUpkeep(store: string): Promise<void> {
  const current = upkeep.get(store);
  current?.ending.abort();
  await current?.done.catch(() => undefined);
}
