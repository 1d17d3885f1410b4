import { setImmediate as nextTurn } from "node:timers/promises";
import { KeyedQueue } from "../../lib/keyed-queue.js";

interface Maintenance {
  ending: AbortController;
  done: Promise<unknown>;
}

/**
 * The jobs of each store, by its folder. All `SnapshotStore` objects share this queue, because two of them may use the
 * same store while a session changes its working folder.
 */
const queue = new KeyedQueue();
/** The number of unfinished jobs by store. */
const open = new Map<string, number>();
const maintenance = new Map<string, Maintenance>();
process.once("exit", () => {
  for (const { ending } of maintenance.values()) ending.abort();
});

/** Runs a job while holding the store's lock. Stops the store's maintenance first. */
export function withStoreLock<T>(store: string, job: () => Promise<T>): Promise<T> {
  return counted(store, async () => {
    await stopMaintenance(store);
    return job();
  });
}

/** Like `withStoreLock`, for a job that only reads. Doesn't stop the maintenance. */
export function readWithStoreLock<T>(store: string, job: () => Promise<T>): Promise<T> {
  return counted(store, job);
}

/**
 * Starts the maintenance once the store has no other jobs. Its signal is aborted as soon as a job changes the store.
 */
export async function whenIdle<T>(store: string, job: (signal: AbortSignal) => Promise<T>): Promise<T> {
  for (;;) {
    const started = await queue.run(store, async () => {
      // Wait a moment, because a caller that waited for the last job may start another one.
      await nextTurn();
      if (open.has(store)) return null;
      await stopMaintenance(store);
      const ending = new AbortController();
      const done = job(ending.signal).finally(() => maintenance.delete(store));
      maintenance.set(store, { ending, done });
      return { done };
    });
    if (started) return started.done;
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

async function stopMaintenance(store: string): Promise<void> {
  const current = maintenance.get(store);
  current?.ending.abort();
  await current?.done.catch(() => undefined);
}
