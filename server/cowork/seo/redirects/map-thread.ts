import { isMainThread, parentPort, workerData } from "node:worker_threads";
import { analyseMap } from "./analyse.js";
import { correctMap, markDeletions } from "./correct-map.js";
import { leavePatterns } from "./patterns.js";
import { scriptMap } from "./script-map.js";

/** What can be done with a redirect map apart from the server's own thread. */
export const MAP_TASKS = { analyseMap, correctMap, markDeletions, scriptMap };

export type MapTasks = typeof MAP_TASKS;
export interface MapCall {
  mapTask: keyof MapTasks;
  input: unknown[];
  leavesPatterns?: true;
}

/** This file, for the one who starts the thread. Only the built program has one that a thread can start from. */
export const mapThread = import.meta.url.endsWith(".js") ? new URL(import.meta.url) : null;

export function performHere({ mapTask, input }: MapCall): unknown {
  return Reflect.apply(MAP_TASKS[mapTask], null, input);
}

if (!isMainThread && workerData?.mapTask) {
  if (workerData.leavesPatterns) leavePatterns();
  parentPort?.postMessage(performHere(workerData));
}
