import { homedir } from "node:os";
import { afterAll, beforeEach, vi } from "vitest";
import { assertIsolated, assertIsolatedLoginShell } from "./bench/guard.js";
import { watchForLeftOvers } from "./bench/left-overs.js";
import {
  discardSandbox,
  listOpenSandboxes,
  oncePerRun,
  openSandbox,
  sweepAbandonedSandboxes,
} from "./bench/sandbox.js";

// Runs before each test file is loaded. So even the file's imports find a home folder, a data directory and a search
// path that no other file uses.
sweepAbandonedSandboxes();
const fileSandbox = openSandbox({ apply: true });
assertIsolated({ ...process.env, HOME: homedir() });
oncePerRun(() => assertIsolatedLoginShell(process.env));

// By default, `vi.waitFor` and `vi.waitUntil` only wait for one second, which isn't enough on a busy machine.
const limited = (options: number | { timeout?: number; interval?: number } = {}) =>
  typeof options === "number" ? options : { timeout: 30_000, ...options };
const { waitFor, waitUntil } = vi;
vi.waitFor = (callback, options) => waitFor(callback, limited(options));
vi.waitUntil = (callback, options) => waitUntil(callback, limited(options));

const leftOvers = watchForLeftOvers(fileSandbox);

beforeEach(({ onTestFinished }) => {
  leftOvers.testBegins();
  // Registered first, so it runs last, when the test has cleaned up.
  onTestFinished(() => leftOvers.testEnds());
});
afterAll(async () => {
  const closed = await Promise.allSettled(
    [...listOpenSandboxes()].reverse().map((sandbox) => sandbox.close()),
  );
  for (const result of closed) if (result.status === "rejected") throw result.reason;
});

// Deletes all places without waiting for anything, because an interrupted run has no time for that.
const discardAll = () => {
  for (const sandbox of listOpenSandboxes()) discardSandbox(sandbox.root);
};
process.once("exit", discardAll);
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
  process.once(signal, () => {
    discardAll();
    // The handler only runs once, so this time the signal ends the process.
    process.kill(process.pid, signal);
  });
}
// If only the test runner is killed, this process would continue testing without it.
process.once("disconnect", () => {
  if (listOpenSandboxes().length === 0) return;
  discardAll();
  process.kill(process.pid, "SIGKILL");
});
