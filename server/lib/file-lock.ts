import { mkdir, rename, rmdir, stat, utimes } from "node:fs/promises";
import { errorCode, isMissing } from "./file-error.js";
import { wait } from "./wait.js";

export interface LockTimes {
  /** A lock that wasn't refreshed for this long counts as abandoned, because its process has probably ended. */
  staleMs: number;
  /**
   * How long to try before giving up. Must be longer than `staleMs`, otherwise every change right after a process was
   * killed fails.
   */
  patienceMs: number;
}

export const STATE_FILE_LOCK: LockTimes = { staleMs: 5_000, patienceMs: 7_500 };

const SHORTEST_WAIT_MS = 5;
const LONGEST_WAIT_MS = 25;

/** How long a process may keep taking the same lock while others wait for it. */
const LONGEST_STREAK_MS = 250;

/** Locks that this process keeps taking while others wait for them: since when, and when it last released them. */
const streaks = new Map<string, { since: number; releasedAt: number }>();

export class LockTimeoutError extends Error {
  override name = "LockTimeoutError";
  readonly code = "ELOCKED";
}

export interface HeldLock {
  /**
   * Whether this process still has the lock. Another one may have taken it over, for example while this machine slept.
   * Check this right before a rename.
   */
  isOurs(): Promise<boolean>;
  release(): Promise<void>;
}

/**
 * Locks a path across processes by creating the directory `<path>.lock`. The holder recognises its lock by the
 * modification time that it set. The inode isn't enough, because a new directory often gets the inode of a deleted one.
 */
export async function takeFileLock(path: string, times: LockTimes = STATE_FILE_LOCK): Promise<HeldLock> {
  const lockPath = `${path}.lock`;
  const startedAt = Date.now();
  await letOthersGoFirst(lockPath);
  for (let hadToWait = false; ; hadToWait = true) {
    const lock = (await createLock(lockPath)) && (await holdLock(lockPath, times, hadToWait));
    if (lock) return lock;
    if (await removeAbandoned(lockPath, times.staleMs)) continue;
    const waitedMs = Date.now() - startedAt;
    if (waitedMs >= times.patienceMs) throw new LockTimeoutError(`${path} is locked by another process`);
    await wait(pauseBetweenTries(waitedMs / times.patienceMs));
  }
}

/**
 * Returns how long to wait before the next try. A process that has waited for long tries more often, so that it gets
 * the lock before it gives up.
 */
function pauseBetweenTries(usedPatience: number): number {
  const longest = LONGEST_WAIT_MS - (LONGEST_WAIT_MS - SHORTEST_WAIT_MS) * Math.min(1, usedPatience * 3);
  return SHORTEST_WAIT_MS + Math.random() * (longest - SHORTEST_WAIT_MS);
}

/**
 * Waits for a moment if this process has taken the same lock again and again for too long. Otherwise the others would
 * never get it, because this process always tries first.
 */
async function letOthersGoFirst(lockPath: string): Promise<void> {
  const streak = streaks.get(lockPath);
  if (!streak) return;
  const mayContinue = streak.releasedAt - streak.since < LONGEST_STREAK_MS;
  if (Date.now() - streak.releasedAt < LONGEST_WAIT_MS && mayContinue) return;
  streaks.delete(lockPath);
  if (!mayContinue) await wait(LONGEST_WAIT_MS);
}

function noteRelease(lockPath: string, hadToWait: boolean): void {
  const streak = streaks.get(lockPath);
  if (streak) streak.releasedAt = Date.now();
  else if (hadToWait) streaks.set(lockPath, { since: Date.now(), releasedAt: Date.now() });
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

async function holdLock(lockPath: string, times: LockTimes, hadToWait: boolean): Promise<HeldLock | null> {
  let mark = await markLock(lockPath);
  if (mark === null) return null;
  let refreshing = Promise.resolve();
  const timer = setInterval(() => {
    refreshing = refresh();
  }, times.staleMs / 2);
  timer.unref();

  async function refresh(): Promise<void> {
    if (mark !== null && (await markOf(lockPath)) === mark) mark = await markLock(lockPath).catch(() => mark);
  }

  async function isOurs(): Promise<boolean> {
    // Wait until the lock has been refreshed, because its new time isn't in `mark` before that.
    await refreshing;
    // Try again if the directory is missing, because a waiting process may move it away for a moment to check it.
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
      clearInterval(timer);
      noteRelease(lockPath, hadToWait);
      if (await isOurs()) await rmdir(lockPath).catch(() => undefined);
    },
  };
}

/**
 * Sets a unique modification time, down to the microsecond, by which the holder recognises its lock. Null if the lock
 * is gone.
 */
async function markLock(lockPath: string): Promise<bigint | null> {
  const seconds = Math.floor(Date.now() / 1000);
  const time = seconds + (Date.now() % 1000) / 1000 + Math.floor(Math.random() * 1000) / 1_000_000;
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
 * Removes an abandoned lock. Returns false if the lock isn't free yet. Two waiting processes can see the same abandoned
 * lock, and the slower one must not remove the new lock of the faster one. So a process first claims the lock under its
 * modification time, and checks that time again after moving the lock away.
 */
async function removeAbandoned(lockPath: string, staleMs: number): Promise<boolean> {
  const seen = await markOf(lockPath);
  if (seen === null) return true;
  if (!isOlderThan(seen, staleMs)) return false;

  const claim = `${lockPath}.${seen}`;
  if (!(await createLock(claim))) {
    const claimedAt = await markOf(claim);
    // If the claim is old as well, the process that made it was killed before it could remove the lock. So remove the
    // claim.
    if (claimedAt !== null && isOlderThan(claimedAt, staleMs)) await rmdir(claim).catch(() => undefined);
    return false;
  }
  try {
    if ((await markOf(lockPath)) === seen) await takeAway(lockPath, seen);
    return true;
  } finally {
    await rmdir(claim).catch(() => undefined);
  }
}

async function takeAway(lockPath: string, seen: bigint): Promise<void> {
  const aside = `${lockPath}.${process.pid}-${Math.random().toString(36).slice(2)}`;
  try {
    await rename(lockPath, aside);
  } catch (error) {
    if (isMissing(error)) return;
    throw error;
  }
  if ((await markOf(aside)) === seen) await rmdir(aside).catch(() => undefined);
  // The lock's holder woke up and refreshed it, so put it back. This replaces an empty directory that another process
  // may have created in the meantime. That process notices that its mark is gone.
  else await rename(aside, lockPath).catch(() => rmdir(aside).catch(() => undefined));
}

function isOlderThan(mark: bigint, ageMs: number): boolean {
  return Math.abs(Date.now() - Number(mark / 1_000_000n)) > ageMs;
}
