/*
 * Checks how the queue for the one signed-in browser hands out turns, refuses quick reads and
 * reacts when the server stops. The queue belongs to the imported module, so the tests share it,
 * and each of them ends its work before the next begins. Held tasks keep the browser busy for
 * exactly as long as a test needs.
 */
import { expect, it } from "vitest";
import { stopBoundRuns } from "../../lib/process/until-server-stops.js";
import { wait } from "../../lib/wait.js";
import { type BrowserUse, browserJob, withBrowserLock } from "./browser-lock.js";

const job = (what: string, report: (line: string) => void = () => undefined) =>
  browserJob(what, `${what} begins`, report);
const use = (what: string): BrowserUse => ({ what, isJob: false });

/** Work that continues until the test ends it. */
function held() {
  let end: () => void = () => undefined;
  const over = new Promise<void>((resolve) => {
    end = resolve;
  });
  return { over, end: () => end() };
}

it("runs one task at a time, even if others fail", async () => {
  let inside = 0;
  let most = 0;
  const ended: number[] = [];
  // The five quick uses come first because one that arrives after a job would be refused. Every
  // fourth run throws after it is recorded in `ended`, so all 40 are there although 10 reject.
  const runs = Array.from({ length: 40 }, (_, at) =>
    withBrowserLock(at < 5 ? use("a list") : job("a build"), async () => {
      inside += 1;
      most = Math.max(most, inside);
      await wait(at % 3);
      inside -= 1;
      ended.push(at);
      if (at % 4 === 0) throw new Error("failed");
    }),
  );
  const outcomes = await Promise.allSettled(runs);
  expect(most).toBe(1);
  expect(ended).toEqual(runs.map((_, at) => at));
  expect(outcomes.filter(({ status }) => status === "rejected")).toHaveLength(10);
});

it("tells jobs what they are waiting for, and refuses quick reads instead of letting them wait", async () => {
  const [build, plan] = [held(), held()];
  const lines: string[] = [];
  const first = withBrowserLock(job("the build in Acme"), () => build.over);
  const second = withBrowserLock(job("the plan for Zeta"), () => plan.over);
  // This job joins behind two others, but first hears of the build, because that has the browser.
  // It hears of the plan only when the plan gets its turn.
  const third = withBrowserLock(
    job("a review", (line) => lines.push(line)),
    async () => "done",
  );
  await expect(withBrowserLock(use("a list"), async () => "read")).rejects.toThrow(
    "Google Ads is busy with the build in Acme. Try again when that is done.",
  );
  build.end();
  await first;
  plan.end();
  await second;
  expect(await third).toBe("done");
  expect(lines).toEqual([
    "Google Ads is busy with the build in Acme. This begins as soon as that is done.",
    "Google Ads is busy with the plan for Zeta. This begins as soon as that is done.",
    "a review begins",
  ]);
  expect(await withBrowserLock(use("a list"), async () => "read")).toBe("read");
});

it("starts no waiting job once the server stops", async () => {
  const build = held();
  let hasStarted = false;
  const first = withBrowserLock(job("a build"), () => build.over);
  const second = withBrowserLock(job("a plan"), async () => {
    hasStarted = true;
  });
  // The build ignores its stop signal and keeps the browser, so the plan must reject while it is
  // still waiting.
  stopBoundRuns();
  await expect(second).rejects.toThrow("The server stopped");
  build.end();
  await first;
  expect(hasStarted).toBe(false);
});
