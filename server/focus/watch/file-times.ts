/*
 * Detects changes in a folder by comparing two snapshots of modification times instead of relying
 * on system events. The caller keeps the earlier snapshot and passes it back together with a newer
 * one, as nothing is stored here.
 */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { gitPathOf } from "../git-path.js";
import { walkFiles } from "./walk-files.js";
import type { TreeChange } from "./watched-tree.js";

const MAX_FILES = 50_000;

/** The time of each file's last change, in milliseconds. */
export type FileTimes = ReadonlyMap<string, number>;

export async function readFileTimes(folder: string): Promise<FileTimes> {
  const { paths } = await walkFiles(folder, MAX_FILES);
  const times = new Map<string, number>();
  await mapInParallel(paths, FILES_AT_ONCE, async (path) => {
    // A file that vanishes after the walk is left out, so the next comparison sees it as removed.
    const stats = await stat(join(folder, path)).catch(() => null);
    if (stats?.isFile()) times.set(path, stats.mtimeMs);
  });
  return times;
}

export function changesBetween(before: FileTimes, now: FileTimes): TreeChange[] {
  const changes: TreeChange[] = [];
  for (const [path, time] of now) {
    const earlier = before.get(path);
    // Any difference counts, even an older time, as when a backup is restored.
    if (earlier === time) continue;
    changes.push({ change: earlier === undefined ? "add" : "change", path: gitPathOf(path) });
  }
  for (const path of before.keys()) {
    if (!now.has(path)) changes.push({ change: "unlink", path: gitPathOf(path) });
  }
  return changes;
}
