import { randomBytes, randomInt } from "node:crypto";
import { mkdir, rename, rmdir, stat, utimes } from "node:fs/promises";
import { errorCode, isMissing } from "./file-error.js";
import { wait } from "./wait.js";

export interface LockTimes {
  /** A lock that nobody refreshed for so long belongs to a process that is gone. */
  staleMs: number;
  /** How long to ask before giving up. Longer than `staleMs`, or every change right after a kill fails. */
  patienceMs: number;
}

export const STATE_FILE_LOCK: LockTimes = { staleMs: 5_000, patienceMs: 7_500 };

const FIRST_WAIT_MS = 5;
const LONGEST_WAIT_MS = 25;

export class LockTimeoutError extends Error {
  override name = "LockTimeoutError";
  readonly code = "ELOCKED";
}

export interface HeldLock {
  /** False once another process took the lock over, as after this machine slept. Ask right before a rename. */
  isOurs(): Promise<boolean>;
  release(): Promise<void>;
}

/**
 * Takes the lock of a path across processes: the directory `<path>.lock`, known by the modification time
 * that its holder set. The inode won't do: the next directory often gets the same one.
 */
export async function takeFileLock(path: string, times: LockTimes = STATE_FILE_LOCK): Promise<HeldLock> {
  const lockPath = `${path}.lock`;
  const deadline = Date.now() + times.patienceMs;
  for (let pause = FIRST_WAIT_MS; ; pause = Math.min(pause * 1.3, LONGEST_WAIT_MS)) {
    if (await createLock(lockPath)) return holdLock(lockPath, times);
    if (await removeAbandoned(lockPath, times.staleMs)) continue;
    if (Date.now() >= deadline) throw new LockTimeoutError(`${path} is locked by another process`);
    await wait(pause * (0.75 + Math.random() / 2));
  }
}

export async function withFileLock<T>(
  path: string,
  times: LockTimes,
  task: (lock: HeldLock) => Promise<T>,
): Promise<T> {
  const lock = await takeFileLock(path, times);
  try {
    return await task(lock);
  } finally {
    await lock.release();
  }
}

async function createLock(lockPath: string): Promise<boolean> {
  try {
    await mkdir(lockPath, { mode: 0o700 });
    return true;
  } catch (error) {
    if (errorCode(error) === "EEXIST") return false;
    throw error;
  }
}

async function holdLock(lockPath: string, times: LockTimes): Promise<HeldLock> {
  let mark = await markLock(lockPath);
  const refresh = setInterval(async () => {
    if ((await markOf(lockPath)) === mark) mark = await markLock(lockPath);
  }, times.staleMs / 2);
  refresh.unref();

  async function isOurs(): Promise<boolean> {
    // For an instant a waiter may hold the directory aside to look at it, and then puts it back.
    for (let attempt = 0; attempt < 3; attempt++) {
      const found = await markOf(lockPath);
      if (found !== null) return found === mark;
      await wait(2);
    }
    return false;
  }

  return {
    isOurs,
    async release() {
      clearInterval(refresh);
      if (await isOurs()) await rmdir(lockPath).catch(() => undefined);
    },
  };
}

/** Gives the lock a time of its own, down to the microsecond, so that its holder knows it again. */
async function markLock(lockPath: string): Promise<bigint | null> {
  const seconds = Math.floor(Date.now() / 1000);
  const time = seconds + (Date.now() % 1000) / 1000 + randomInt(1000) / 1_000_000;
  try {
    await utimes(lockPath, time, time);
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
  return markOf(lockPath);
}

async function markOf(lockPath: string): Promise<bigint | null> {
  try {
    return (await stat(lockPath, { bigint: true })).mtimeNs;
  } catch {
    return null;
  }
}

/**
 * Two waiters can see the same abandoned lock, and the slower one must not remove the fresh lock of the
 * faster. So the directory is renamed away first and looked at afterwards; a fresh one goes back.
 */
async function removeAbandoned(lockPath: string, staleMs: number): Promise<boolean> {
  const seen = await markOf(lockPath);
  if (seen === null) return true;
  const ageMs = Date.now() - Number(seen / 1_000_000n);
  if (Math.abs(ageMs) <= staleMs) return false;

  const aside = `${lockPath}.${process.pid}-${randomBytes(4).toString("hex")}`;
  try {
    await rename(lockPath, aside);
  } catch (error) {
    if (isMissing(error)) return true;
    throw error;
  }
  if ((await markOf(aside)) === seen) {
    await rmdir(aside).catch(() => undefined);
    return true;
  }
  // Replaces an empty directory: whoever made one meanwhile notices that its mark is gone.
  await rename(aside, lockPath).catch(() => rmdir(aside).catch(() => undefined));
  return false;
}
