import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { expect, it, onTestFinished } from "vitest";
import { isAlive } from "../../../test/bench/index.js";
import { endProcesses, processTree, treeOf } from "./process-tree.js";

/** Starts a process that ignores SIGTERM, and waits until it does. */
async function startStubborn(): Promise<{ pid: number; child: ChildProcess }> {
  const script = "trap '' TERM; echo ready; while :; do sleep 0.1; done";
  const child = spawn("/bin/sh", ["-c", script], { detached: true, stdio: ["ignore", "pipe", "ignore"] });
  const pid = child.pid ?? 0;
  onTestFinished(async () => {
    if (child.exitCode !== null || child.signalCode !== null) return;
    process.kill(-pid, "SIGKILL");
    await once(child, "exit");
  });
  await once(child.stdout, "data");
  return { pid, child };
}

it("finds what processes started, and what their children left behind in their process groups", () => {
  const process = (pid: number, parent: number, group = pid) => ({ pid, parent, group, startedAt: 0 });
  const all = [
    process(1, 0),
    process(10, 1),
    process(11, 10, 10),
    process(12, 11),
    // Its parent has ended, but it's still in the group of 12.
    process(13, 1, 12),
    process(14, 13),
    process(20, 1),
    process(21, 20, 20),
  ];
  expect(treeOf(all, [10]).map(({ pid }) => pid)).toEqual([10, 11, 12, 13, 14]);
});

it("kills what doesn't end by itself", async () => {
  const { pid } = await startStubborn();
  await endProcesses(await processTree([pid]), 100);
  expect(isAlive(pid)).toBe(false);
});

it("spares a process that reuses the id of an ended one", async () => {
  const { pid } = await startStubborn();
  const tree = await processTree([pid]);
  const anHourAgo = tree.map((process) => ({ ...process, startedAt: process.startedAt - 3_600_000 }));
  await endProcesses(anHourAgo, 100);
  expect(isAlive(pid)).toBe(true);
});
