import { dirname, join } from "node:path";
import { type HeldLock, type LockTimes, STATE_FILE_LOCK, withFileLock } from "../lib/file-lock.js";
import { KeyedQueue } from "../lib/keyed-queue.js";
import { ensureDir } from "./json-file.js";
import { getDataDir } from "./paths.js";

const queue = new KeyedQueue();

/**
 * Runs tasks with the same name one after another, also across processes. Use this for work that spans several files.
 * Take this lock before that of any single file, otherwise two processes could wait for each other forever.
 */
export function withNamedLock<T>(
  name: string,
  task: (lock: HeldLock) => Promise<T>,
  times: LockTimes = STATE_FILE_LOCK,
): Promise<T> {
  const path = join(getDataDir(), "locks", encodeURIComponent(name));
  return queue.run(path, async () => {
    await ensureDir(dirname(path));
    return withFileLock(path, times, task);
  });
}
