import { isMainThread, parentPort, workerData } from "node:worker_threads";
import { analyseMap } from "./analyse.js";
import { correctMap, markDeletions } from "./correct-map.js";
import { ignorePatterns } from "./patterns.js";
import { scriptMap } from "./script-map.js";

/** The functions that work on a redirect map in a thread of its own, so that the server can do other work meanwhile. */
export const MAP_TASKS = { analyseMap, correctMap, markDeletions, scriptMap };

export type MapTasks = typeof MAP_TASKS;
export interface MapCall {
  mapTask: keyof MapTasks;
  input: unknown[];
  leavesPatterns?: true;
}

/**
 * The address of this file, from which the thread is started. Null in development, because threads can only start from
 * the built program.
 */
export const mapThread = import.meta.url.endsWith(".js") ? new URL(import.meta.url) : null;

export function performMapTask({ mapTask, input }: MapCall): unknown {
  return Reflect.apply(MAP_TASKS[mapTask], null, input);
}

if (!isMainThread && workerData?.mapTask) {
  if (workerData.leavesPatterns) ignorePatterns();
  parentPort?.postMessage(performMapTask(workerData));
}
