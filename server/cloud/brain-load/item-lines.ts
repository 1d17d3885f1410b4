import { stat } from "node:fs/promises";
import { isObject } from "../../../common/json.js";
import type { BrainLoadItemLine } from "../../../common/records/brain-load.js";
import { isMissing } from "../../lib/file-error.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { readJsonLines } from "../../store/json-lines.js";
import { getBrainLoadPath } from "../../store/paths.js";

interface Range {
  start: number;
  end: number;
}

/** The positions of each run's lines in the file, as far as it has been read. */
interface Index {
  inode: number;
  end: number;
  runs: Map<string, Range[]>;
}

const indexes = new Map<string, Index>();
const queue = new KeyedQueue();

/** Returns the ids of all runs that this machine has notes about, oldest first. */
export async function runsWithLines(client: string): Promise<string[]> {
  return [...(await indexOf(getBrainLoadPath(client, "items.jsonl"))).runs.keys()];
}

/**
 * Returns what a run did with each item. Reads only the run's own part of the file, because the file grows for years.
 */
export async function linesOfRun(client: string, runId: string): Promise<BrainLoadItemLine[]> {
  const path = getBrainLoadPath(client, "items.jsonl");
  const lines: BrainLoadItemLine[] = [];
  for (const range of (await indexOf(path)).runs.get(runId) ?? []) {
    await readJsonLines(path, ({ value }) => void (isItemLine(value) && lines.push(value)), range);
  }
  return lines;
}

/** Returns the index of a file. Reads only what was added to the file since the last call. */
function indexOf(path: string): Promise<Index> {
  return queue.run(path, async () => {
    const found = await stat(path).catch((error: unknown) => {
      if (isMissing(error)) return { ino: 0, size: 0 };
      throw error;
    });
    const known = indexes.get(path);
    const isSame = known?.inode === found.ino && known.end <= found.size;
    const index = isSame ? known : { inode: found.ino, end: 0, runs: new Map<string, Range[]>() };
    indexes.set(path, index);
    if (index.end === found.size) return index;
    index.end = await readJsonLines(
      path,
      ({ value, start, end }) => {
        if (!isItemLine(value)) return;
        const ranges = index.runs.get(value.runId) ?? [];
        index.runs.set(value.runId, ranges);
        const last = ranges.at(-1);
        if (last?.end === start) last.end = end;
        else ranges.push({ start, end });
      },
      { start: index.end },
    );
    return index;
  });
}

function isItemLine(value: unknown): value is BrainLoadItemLine {
  return (
    isObject(value) &&
    typeof value.runId === "string" &&
    typeof value.key === "string" &&
    typeof value.status === "string" &&
    Array.isArray(value.entries)
  );
}
