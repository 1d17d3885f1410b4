/*
 * Checks with fake timers when jobs run, repeat and stop, by moving the clock and counting calls.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { startJobs, stopWith } from "./start-jobs.js";

const job = { tag: "brand", failure: "refresh failed" };

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

it("never runs a job twice at the same time, and doesn't let it delay another job", async () => {
  const slow = vi.fn(() => new Promise((resolve) => setTimeout(resolve, 250)));
  const quick = vi.fn();
  const stop = startJobs([
    { ...job, everyMs: 100, run: slow },
    { ...job, everyMs: 100, run: quick },
  ]);
  // The slow job runs from 0 to 250 ms, so its ticks at 100 and 200 are skipped and it starts
  // again at 300. The quick one runs at 0, 100, 200, 300, 400 and 500.
  await vi.advanceTimersByTimeAsync(550);
  expect(slow).toHaveBeenCalledTimes(2);
  expect(quick).toHaveBeenCalledTimes(6);
  stop();
});

it("continues after a failure and logs it", async () => {
  const line = vi.spyOn(console, "error").mockReturnValue();
  const run = vi.fn(() => Promise.reject(new Error("no answer")));
  const stop = startJobs([{ ...job, everyMs: 100, run }]);
  await vi.advanceTimersByTimeAsync(100);
  expect(run).toHaveBeenCalledTimes(2);
  expect(line).toHaveBeenCalledWith("[brand] refresh failed: no answer");
  stop();
});

it("starts no job after stopping, and stops what a job started too late", async () => {
  const late = vi.fn();
  const end = vi.fn();
  const stop = startJobs([
    { ...job, afterMs: 1_000, run: late },
    { ...job, run: async (signal) => setTimeout(() => stopWith(signal, end), 100) },
  ]);
  // At 50 ms, the second job's own timer is still pending. It fires at 100, after the stop, so
  // `stopWith` finds the signal aborted and calls `end` at once.
  await vi.advanceTimersByTimeAsync(50);
  stop();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(late).not.toHaveBeenCalled();
  expect(end).toHaveBeenCalledOnce();
});
