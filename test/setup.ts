import { homedir } from "node:os";
import { afterAll, beforeEach, vi } from "vitest";
import { assertIsolated, assertIsolatedLoginShell } from "./bench/guard.js";
import { watchForLeftOvers } from "./bench/left-overs.js";
import { discardPlace, oncePerRun, openPlace, placesOpen, sweepAbandonedPlaces } from "./bench/place.js";

// Runs before each test file is loaded, so that even its imports see a home, a data directory and a search path
// that belong to this file alone.
sweepAbandonedPlaces();
const filePlace = openPlace({ apply: true });
assertIsolated({ ...process.env, HOME: homedir() });
oncePerRun(() => assertIsolatedLoginShell(process.env));

// By themselves they give a busy machine no more than a second.
const limited = (options: number | { timeout?: number; interval?: number } = {}) =>
  typeof options === "number" ? options : { timeout: 30_000, ...options };
const { waitFor, waitUntil } = vi;
vi.waitFor = (callback, options) => waitFor(callback, limited(options));
vi.waitUntil = (callback, options) => waitUntil(callback, limited(options));

const leftOvers = watchForLeftOvers(filePlace);

beforeEach(({ onTestFinished }) => {
  leftOvers.testBegins();
  // Registered first, so it runs last: after all that the test does to clean up.
  onTestFinished(() => leftOvers.testEnds());
});
afterAll(async () => {
  const closed = await Promise.allSettled([...placesOpen()].reverse().map((place) => place.close()));
  for (const result of closed) if (result.status === "rejected") throw result.reason;
});

// An interrupted run gets no chance to wait for anything.
const discardAll = () => {
  for (const place of placesOpen()) discardPlace(place.root);
};
process.once("exit", discardAll);
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
  process.once(signal, () => {
    discardAll();
    // The handler is gone by now, so this ends the process as the signal was meant to.
    process.kill(process.pid, signal);
  });
}
// Killed alone, the test runner leaves this process behind, which would go on testing for nobody.
process.once("disconnect", () => {
  if (placesOpen().length === 0) return;
  discardAll();
  process.kill(process.pid, "SIGKILL");
});
