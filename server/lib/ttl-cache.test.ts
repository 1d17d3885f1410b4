/*
 * Checks when TtlCache answers from memory, when it loads again and what a failed load returns.
 * The calls in a test build on each other, because each one meets the value that earlier ones
 * left.
 */
import { expect, it, vi } from "vitest";
import { TtlCache } from "./ttl-cache.js";

it("keeps a value for its time, and longer if no new one can be loaded", async () => {
  vi.useFakeTimers();
  const cache = new TtlCache<string>(1_000);
  expect(await cache.get("a", async () => "first")).toBe("first");
  expect(await cache.get("a", async () => "second")).toBe("first");
  vi.advanceTimersByTime(1_000);
  const failing = () => Promise.reject(new Error("offline"));
  expect(await cache.get("a", failing)).toBe("first");
  // The failed load returned the old value without renewing its age, so this call loads again.
  expect(await cache.get("a", async () => "third")).toBe("third");
  await expect(cache.get("b", failing)).rejects.toThrow("offline");
  // The clock was ahead and has been corrected.
  vi.setSystemTime(Date.now() - 8 * 3_600_000);
  expect(await cache.get("a", async () => "fourth")).toBe("fourth");
  vi.useRealTimers();
});

it("doesn't keep a value that was dropped while it was loading", async () => {
  const cache = new TtlCache<string>(1_000);
  let arrive = (_: string) => {};
  const old = cache.get("a", () => new Promise<string>((resolve) => (arrive = resolve)));
  // Nothing is kept yet, but the drop is still counted, and the pending load notices that.
  cache.invalidate("a");
  arrive("old");
  expect(await old).toBe("old");
  expect(await cache.get("a", async () => "new")).toBe("new");
});
