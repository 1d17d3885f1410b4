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

const SHORTEST_WAIT_MS = 5;
const LONGEST_WAIT_MS = 25;

/** How long one process may take a lock again and again while others wait for it. */
const LONGEST_TURN_MS = 250;

/** Contended locks that this process took: since when without a pause, and when it last gave them back. */
const turns = new Map<string, { since: number; releasedAt: number }>();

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

/** Who has waited long asks more often, so that nobody is passed over until the patience ends. */
function pauseBetweenTries(usedPatience: number): number {
  const longest = LONGEST_WAIT_MS - (LONGEST_WAIT_MS - SHORTEST_WAIT_MS) * Math.min(1, usedPatience * 3);
  return SHORTEST_WAIT_MS + Math.random() * (longest - SHORTEST_WAIT_MS);
}

/**
 * A process that makes one change after another takes the lock again before any waiter looks. That is fast,
 * but after a while the others must have their turn.
 */
async function letOthersGoFirst(lockPath: string): Promise<void> {
  const turn = turns.get(lockPath);
  if (!turn) return;
  const isStillOurTurn = turn.releasedAt - turn.since < LONGEST_TURN_MS;
  if (Date.now() - turn.releasedAt < LONGEST_WAIT_MS && isStillOurTurn) return;
  turns.delete(lockPath);
  if (!isStillOurTurn) await wait(LONGEST_WAIT_MS);
}

function noteTurn(lockPath: string, hadToWait: boolean): void {
  const turn = turns.get(lockPath);
  if (turn) turn.releasedAt = Date.now();
  else if (hadToWait) turns.set(lockPath, { since: Date.now(), releasedAt: Date.now() });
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
    // Half-way through, the lock carries a time that is not known here yet.
    await refreshing;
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
      clearInterval(timer);
      noteTurn(lockPath, hadToWait);
      if (await isOurs()) await rmdir(lockPath).catch(() => undefined);
    },
  };
}

/** Gives the lock a time of its own, down to the microsecond, so that its holder knows it again. */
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
 * Two waiters can see the same abandoned lock, and the slower one must not remove the fresh lock of the
 * faster. So only one may take away a lock of this mark, and it looks at what it took before it removes it.
 */
async function removeAbandoned(lockPath: string, staleMs: number): Promise<boolean> {
  const seen = await markOf(lockPath);
  if (seen === null) return true;
  if (!isOlderThan(seen, staleMs)) return false;

  const claim = `${lockPath}.${seen}`;
  if (!(await createLock(claim))) {
    const claimedAt = await markOf(claim);
    // Whoever claimed it was ended in between.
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
  // Its holder woke up and refreshed it. Going back replaces an empty directory made meanwhile, whose maker
  // notices that its mark is gone.
  else await rename(aside, lockPath).catch(() => rmdir(aside).catch(() => undefined));
}

function isOlderThan(mark: bigint, ageMs: number): boolean {
  return Math.abs(Date.now() - Number(mark / 1_000_000n)) > ageMs;
}
