import { resolve } from "node:path";
import { KeyedQueue } from "../../lib/keyed-queue.js";

export const BRAIN_SYNC_HEARTBEAT_MS = 300_000;
const MAX_JOB_MS = 3 * BRAIN_SYNC_HEARTBEAT_MS;

const workspaces = new KeyedQueue();

/** Runs only one sync of a workspace at a time. Otherwise two syncs would overwrite each other's bases and marks. */
export function withSyncLock<T>(workspace: string, sync: () => Promise<T>): Promise<T> {
  return workspaces.run(resolve(workspace), sync);
}

let lastJob: Promise<unknown> = Promise.resolve();

/** Runs background syncs one after another. If one hangs, the next one starts after `MAX_JOB_MS`. */
export function enqueueBrainSync<T>(job: () => Promise<T>): Promise<T> {
  const result = lastJob.then(job);
  lastJob = lastJob.then(() => waitForJob(result));
  return result;
}

function waitForJob(result: Promise<unknown>): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, MAX_JOB_MS);
    timer.unref();
    const end = () => {
      clearTimeout(timer);
      resolve();
    };
    result.then(end, end);
  });
}
