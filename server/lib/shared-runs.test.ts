/*
 * Holds each run open until the test ends it, to check which callers share one.
 */
import { expect, it } from "vitest";
import { SharedRuns } from "./shared-runs.js";

it("never returns a result from before the request, and uses one run for all that wait", async () => {
  const runs = new SharedRuns<number>();
  const ends: (() => void)[] = [];
  let state = 0;
  const ask = () =>
    runs.ask("key", async () => {
      const seen = state;
      await new Promise<void>((resolve) => ends.push(resolve));
      return seen;
    });
  const first = ask();
  state = 1;
  const others = Promise.all([ask(), ask(), ask()]);
  ends[0]?.();
  expect(await first).toBe(0);
  // The second run starts only after the first has settled, a few microtasks later, so its end
  // function has to be waited for.
  await expect.poll(() => ends).toHaveLength(2);
  ends[1]?.();
  expect(await others).toEqual([1, 1, 1]);
  const last = ask();
  ends[2]?.();
  expect(await last).toBe(1);
  expect(ends).toHaveLength(3);
});
