/*
 * Checks how a server ends: in which order and time `shutDown` works, what it stops although
 * agents live on in tmux, and which signals may start it. The first two tests call `shutDown` with
 * a real context, in which the first replaces the steps that should hang or fail. The third drives
 * the signal handler alone and passes in the runs, the output and the exit.
 */
import { expect, it, vi } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { fileSandbox } from "../../test/bench/index.js";
import { TerminalManager } from "../agents/terminal/terminal-manager.js";
import { startBrainSyncHeartbeat, stopBrainSyncHeartbeat } from "../cloud/brain/heartbeat.js";
import { BRAIN_SYNC_HEARTBEAT_MS, enqueueBrainSync } from "../cloud/brain/sync-queue.js";
import { createServerContext } from "./create-server-context.js";
import { shutDown } from "./shut-down.js";
import { createShutdownSignalHandler } from "./shutdown-signals.js";

it("closes in time and in order, even if steps hang or fail", async () => {
  const warnings = vi.spyOn(console, "error").mockReturnValue();
  const steps: string[] = [];
  const terminalManager = new TerminalManager();
  vi.spyOn(terminalManager, "detachAll").mockImplementation(async () => {
    steps.push("detach");
    throw new Error("no tmux");
  });
  const ctx = { ...createServerContext(defaultConfig()), terminalManager };
  vi.spyOn(ctx.registry, "listWithSlugs").mockImplementation(() => {
    steps.push("checkpoint");
    // Never settles, so only the cap of 20 ms lets `shutDown` go on to the terminals.
    return new Promise(() => undefined);
  });
  const http = { beginClosing: () => steps.push("begin closing") };
  const close = async () => void steps.push("close");
  // The grace of a minute isn't waited for, because `detachAll` throws before that line is
  // reached. The error must not keep `close` from running.
  await shutDown({ ctx, http, close }, { checkpointCapMs: 20, killGraceMs: 60_000 });
  expect(steps).toEqual(["begin closing", "checkpoint", "detach", "close"]);
  expect(warnings.mock.calls).toEqual([["[shutdown] terminal detach failed: no tmux"]]);
});

it("stops syncing the memory of agents in tmux, so that the next server can do that", async () => {
  // Timeouts stay real, because `shutDown` still has to wait for its cap.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const follow = (isAlive: () => boolean) =>
    startBrainSyncHeartbeat({
      cardId: "a1b2c",
      slug: "shop",
      folder: fileSandbox().tmpDir,
      cloud: { workersUrl: "", apiToken: "" },
      syncExtra: [],
      isStillSynced: async () => true,
      isAlive,
    });
  const [before, after] = [vi.fn(() => false), vi.fn(() => false)];
  follow(before);
  const ctx = createServerContext(defaultConfig());
  const http = { beginClosing: () => undefined };
  await shutDown({ ctx, http, close: async () => undefined }, { checkpointCapMs: 20 });
  follow(after);
  vi.advanceTimersByTime(BRAIN_SYNC_HEARTBEAT_MS);
  await enqueueBrainSync(async () => undefined);
  vi.useRealTimers();
  stopBrainSyncHeartbeat("a1b2c");
  // The first heartbeat started before the shutdown and must not ask again. The second started
  // after it and shows that the advanced time really triggers a check.
  expect([before, after].map((asked) => asked.mock.calls.length)).toEqual([0, 1]);
});

it("refuses only SIGTERM, and only while a brain load is running that nobody has stopped", async () => {
  const runs = [
    { client: "acme", runId: "7" },
    { client: "beta", runId: null },
  ];
  const [log, warn, exit] = [vi.fn(), vi.fn(), vi.fn()];
  // Fails on purpose: the process must exit with 0 even if the shutdown rejects.
  const shutdown = vi.fn(() => Promise.reject(new Error("half-way")));
  const handle = createShutdownSignalHandler({ shutdown, exit, running: () => runs, log, warn });

  handle("SIGTERM");
  expect(warn).toHaveBeenCalledWith(
    "[shutdown] refused SIGTERM: a brain load runs for acme (run 7), beta (starting). " +
      "Restart after it ends, or send SIGINT to stop it as failed.",
  );
  expect(shutdown).not.toHaveBeenCalled();
  // SIGINT is accepted despite the runs and marks the handler as stopping. So the SIGTERM after it
  // skips the check for runs. Both call `shutdown` and then `exit`, but the message is logged
  // once.
  handle("SIGINT");
  handle("SIGTERM");
  await vi.waitFor(() => expect(exit).toHaveBeenCalledTimes(2));
  expect(exit).toHaveBeenCalledWith(0);
  expect(log.mock.calls).toEqual([["\nShutting down..."]]);
  expect(warn).toHaveBeenCalledOnce();
});
