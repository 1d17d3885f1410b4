import { expect, it, vi } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { TerminalManager } from "../agents/terminal/terminal-manager.js";
import { createServerContext } from "./create-server-context.js";
import { shutDown } from "./shut-down.js";
import { createShutdownSignalHandler } from "./shutdown-signals.js";

it("closes in time and in order, whatever hangs or fails", async () => {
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
    return new Promise(() => undefined);
  });
  const http = { beginClosing: () => steps.push("begin closing") };
  const close = async () => void steps.push("close");
  await shutDown({ ctx, http, close }, { checkpointCapMs: 20, killGraceMs: 60_000 });
  expect(steps).toEqual(["begin closing", "checkpoint", "detach", "close"]);
  expect(warnings.mock.calls).toEqual([["[shutdown] terminal detach failed: no tmux"]]);
});

it("refuses only the polite signal, and only while a brain load runs that nobody has stopped", async () => {
  const runs = [
    { client: "acme", runId: "7" },
    { client: "beta", runId: null },
  ];
  const [log, warn, exit] = [vi.fn(), vi.fn(), vi.fn()];
  const shutdown = vi.fn(() => Promise.reject(new Error("half-way")));
  const handle = createShutdownSignalHandler({ shutdown, exit, running: () => runs, log, warn });

  handle("SIGTERM");
  expect(warn).toHaveBeenCalledWith(
    "[shutdown] refused SIGTERM: a brain load runs for acme (run 7), beta (starting). " +
      "Restart after it ends, or send SIGINT to stop it as failed.",
  );
  expect(shutdown).not.toHaveBeenCalled();
  handle("SIGINT");
  handle("SIGTERM");
  await vi.waitFor(() => expect(exit).toHaveBeenCalledTimes(2));
  expect(exit).toHaveBeenCalledWith(0);
  expect(log.mock.calls).toEqual([["\nShutting down..."]]);
  expect(warn).toHaveBeenCalledOnce();
});
