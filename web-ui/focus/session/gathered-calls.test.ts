import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { GatheredCalls } from "./gathered-calls.js";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("runs once for a burst of calls, and every second if they never pause", async () => {
  const run = vi.fn(async () => {});
  const { call } = new GatheredCalls(run);
  for (let count = 0; count < 3; count += 1) call();
  await vi.advanceTimersByTimeAsync(199);
  expect(run).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(run).toHaveBeenCalledTimes(1);
  for (let passed = 0; passed < 3000; passed += 100) {
    call();
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(run).toHaveBeenCalledTimes(4);
});

it("waits for the previous run, and then runs again for the calls in the meantime", async () => {
  let finish = () => {};
  const run = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)));
  const { call } = new GatheredCalls(run);
  call();
  await vi.advanceTimersByTimeAsync(200);
  call();
  await vi.advanceTimersByTimeAsync(5000);
  expect(run).toHaveBeenCalledTimes(1);
  finish();
  await vi.advanceTimersByTimeAsync(200);
  expect(run).toHaveBeenCalledTimes(2);
});
