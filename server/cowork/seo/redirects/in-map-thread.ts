import { Worker } from "node:worker_threads";
import type { MapCall, MapTasks } from "./map-thread.js";

/** A map of 50,000 rules takes a second, in which no terminal may stand still. */
export async function inMapThread<Name extends keyof MapTasks>(
  name: Name,
  ...input: Parameters<MapTasks[Name]>
): Promise<ReturnType<MapTasks[Name]>>;
export async function inMapThread(mapTask: keyof MapTasks, ...input: unknown[]): Promise<unknown> {
  const { mapThread, performHere } = await import("./map-thread.js");
  const call: MapCall = { mapTask, input };
  if (!mapThread) return performHere(call);
  return new Promise((resolve, reject) => {
    const thread = new Worker(mapThread, { workerData: call });
    thread.once("message", resolve);
    thread.once("error", reject);
    thread.once("exit", () => reject(new Error("The redirect map could not be worked on.")));
  });
}
