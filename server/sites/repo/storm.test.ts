/*
 * Runs five seconds of competing work; `runStorm` itself checks that nothing got lost.
 */
import { expect, it } from "vitest";
import { runStorm } from "./storm.fixture.js";

it("loses nothing while two processes, a colleague and an editor work, and some are killed", {
  timeout: 120_000,
}, async () => {
  const { successes, pushes } = await runStorm({ ms: 5_000, seed: 7 });
  // Without these two checks, a run in which every push was rejected could pass.
  expect(successes).toBeGreaterThan(0);
  expect(pushes).toBeGreaterThan(0);
});
