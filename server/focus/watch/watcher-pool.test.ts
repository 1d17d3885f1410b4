/*
 * Tests `WatcherPool` with fake watchers that record their calls and let the test send events.
 * Fake timers step through the grace period without waiting. `made` gets an entry for each watcher
 * the pool creates, so its length shows whether one was shared or replaced.
 */
import { beforeEach, expect, it, vi } from "vitest";
import type { FocusWatchEvent } from "../../../common/focus/live-events.js";
import { WatcherPool } from "./watcher-pool.js";

const GRACE_MS = 30_000;
const GIT: FocusWatchEvent = { kind: "git", at: 1 };

/** A pool of watchers whose events the test sends. */
function openPool(start = async () => {}) {
  const made: { folder: string; send: (event: FocusWatchEvent) => void; calls: string[] }[] = [];
  const pool = new WatcherPool(GRACE_MS, (folder, send) => {
    const calls: string[] = [];
    made.push({ folder, send, calls });
    return {
      start,
      poll: async (reason) => void calls.push(`poll: ${reason}`),
      close: async () => void calls.push("close"),
    };
  });
  return { pool, made };
}

beforeEach(() => {
  vi.useFakeTimers();
  // Vitest runs the returned function after each test.
  return () => vi.useRealTimers();
});

it("shares one watcher between all listeners of a folder, and keeps it for a while after the last one has left", async () => {
  const { pool, made } = openPool();
  const heard: string[] = [];
  const listener = () => heard.push("x");
  // The same function is passed twice and must be called twice per event, so each `acquire` counts
  // separately.
  const releases = [pool.acquire("/a", listener), pool.acquire("/a", listener)];
  expect(made).toHaveLength(1);
  made[0]?.send(GIT);
  expect(heard).toHaveLength(2);

  releases[0]?.();
  // A second call must not remove the other listener: the count goes from 2 to 3 with the next
  // event.
  releases[0]?.();
  made[0]?.send(GIT);
  expect(heard).toHaveLength(3);
  releases[1]?.();
  vi.advanceTimersByTime(GRACE_MS - 1);
  const release = pool.acquire("/a", listener);
  vi.advanceTimersByTime(GRACE_MS);
  expect(made).toHaveLength(1);
  expect(made[0]?.calls).toEqual([]);
  release();
  vi.advanceTimersByTime(GRACE_MS);
  expect(made[0]?.calls).toEqual(["close"]);
  pool.acquire("/a", listener);
  expect(made).toHaveLength(2);
});

it("makes a watcher poll if it can't start", async () => {
  const { pool, made } = openPool(async () => {
    throw new Error("No way");
  });
  pool.acquire("/a", () => {});
  // Resolves even though `start` has failed, after the pool has switched the watcher to polling.
  await pool.whenReady("/a");
  expect(made[0]?.calls).toEqual(["poll: No way"]);
  await pool.closeAll();
  expect(made[0]?.calls.at(-1)).toBe("close");
});
