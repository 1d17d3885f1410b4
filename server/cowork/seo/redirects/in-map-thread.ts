import { Worker } from "node:worker_threads";
import type { MapCall, MapTasks } from "./map-thread.js";

/**
 * How long a task may take. A map of 50,000 rules takes about a second, but a pattern by a stranger may run forever.
 */
const PATIENCE_MS = 10_000;

/**
 * Works on a map in a separate thread, because otherwise all terminals would wait. If a pattern takes too long, tries
 * again without patterns.
 */
export async function inMapThread<Name extends keyof MapTasks>(
  name: Name,
  ...input: Parameters<MapTasks[Name]>
): Promise<ReturnType<MapTasks[Name]>>;
export async function inMapThread(mapTask: keyof MapTasks, ...input: unknown[]): Promise<unknown> {
  const { mapThread, performMapTask } = await import("./map-thread.js");
  const call: MapCall = { mapTask, input };
  if (!mapThread) return performMapTask(call);
  const first = await perform(mapThread, call, PATIENCE_MS);
  const done = first ?? (await perform(mapThread, { ...call, leavesPatterns: true }));
  return done?.answer;
}

/** Runs a task in a new thread. Null if it took longer than the limit. */
function perform(thread: URL, call: MapCall, limitMs?: number): Promise<{ answer: unknown } | null> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(thread, { workerData: call });
    const giveUp = () => {
      resolve(null);
      void worker.terminate();
    };
    const timer = limitMs === undefined ? undefined : setTimeout(giveUp, limitMs);
    worker.once("message", (answer) => resolve({ answer }));
    worker.once("error", reject);
    worker.once("exit", () => {
      clearTimeout(timer);
      reject(new Error("The redirect map could not be processed."));
    });
  });
}
