import { readdir, rm } from "node:fs/promises";
import {
  type BrainLoadCounts,
  type BrainLoadItemLine,
  type BrainLoadProfile,
  brainLoadProfileSchema,
} from "../../../common/records/brain-load.js";
import { isMissing } from "../../lib/file-error.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { readStateFile, UNCHANGED, updateJsonFile, writeJsonFile } from "../../store/json-file.js";
import { appendJsonLines } from "../../store/json-lines.js";
import { type BrainLoadFile, getBrainLoadDir, getBrainLoadPath } from "../../store/paths.js";
import type { Watermarks } from "./watermarks.js";

/** How often an item has failed, and why. */
export interface RetryRecord {
  attempts: number;
  reason: string;
  version?: string;
}

/** The items that have failed, by their keys. */
export type Retries = Record<string, RetryRecord>;

/** A run that has ended, but whose end the team cloud doesn't know yet. */
export interface UnfinishedRun {
  runId: string;
  status: "done" | "failed";
  counts: BrainLoadCounts;
  /** The address of the team cloud that the run was for. */
  cloud?: string | undefined;
}

async function read<T extends object>(client: string, file: BrainLoadFile): Promise<T | null> {
  return (await readStateFile<T>(getBrainLoadPath(client, file))).value;
}

/** Returns a client's setup. Null if there is none. */
export async function readSetup(client: string): Promise<BrainLoadProfile | null> {
  const stored = await read(client, "config.json");
  return stored && brainLoadProfileSchema.parse(stored);
}

export async function saveSetup(setup: BrainLoadProfile): Promise<void> {
  await writeJsonFile(getBrainLoadPath(setup.clientSlug, "config.json"), setup);
}

/** Removes only the setup, and keeps the record of what has been read. */
export async function removeSetup(client: string): Promise<void> {
  await rm(getBrainLoadPath(client, "config.json"), { force: true });
}

/** Returns the setups of all clients, except those that can't be read. */
export async function listSetups(): Promise<BrainLoadProfile[]> {
  const names = await readdir(getBrainLoadDir()).catch((error: unknown) => {
    if (isMissing(error)) return [];
    throw error;
  });
  const setups = await Promise.all(
    names.toSorted().map((name) =>
      readSetup(name).catch((error: unknown) => {
        const reason = errorMessage(error);
        logWarning("brain-load", `skipped ${name}: its config.json is unreadable (${reason})`);
        return null;
      }),
    ),
  );
  return setups.filter((setup) => setup !== null);
}

/**
 * Returns a client's watermarks. With `cloud`, ignores those of another team cloud. Old watermarks name no cloud and
 * always count.
 */
export async function readWatermarks(client: string, cloud?: string): Promise<Watermarks> {
  return ofCloud(await read<Watermarks>(client, "watermarks.json"), cloud);
}

function ofCloud(stored: Watermarks | null, cloud: string | undefined): Watermarks {
  const isOfAnother = cloud && stored?.cloud && stored.cloud !== cloud;
  return isOfAnother || !stored ? {} : stored;
}

export async function changeWatermarks(
  client: string,
  change: (stored: Watermarks) => Watermarks,
  cloud?: string,
): Promise<Watermarks> {
  const path = getBrainLoadPath(client, "watermarks.json");
  const { value } = await updateJsonFile<Watermarks>(path, (stored) => ({
    ...change(ofCloud(stored, cloud)),
    ...(cloud && { cloud }),
  }));
  return value ?? {};
}

export async function readRetries(client: string): Promise<Retries> {
  return (await read<Retries>(client, "retries.json")) ?? {};
}

export async function saveRetries(client: string, retries: Retries): Promise<void> {
  await updateJsonFile<Retries>(getBrainLoadPath(client, "retries.json"), () => retries);
}

export async function appendItemLines(client: string, lines: readonly BrainLoadItemLine[]): Promise<void> {
  await appendJsonLines(getBrainLoadPath(client, "items.jsonl"), lines);
}

export async function readUnfinished(client: string): Promise<UnfinishedRun[]> {
  return (await read<UnfinishedRun[]>(client, "unfinished.json")) ?? [];
}

export async function addUnfinished(client: string, run: UnfinishedRun): Promise<void> {
  const path = getBrainLoadPath(client, "unfinished.json");
  await updateJsonFile<UnfinishedRun[]>(path, (runs) => [
    ...(runs ?? []).filter(({ runId }) => runId !== run.runId),
    run,
  ]);
}

export async function removeUnfinished(client: string, runId: string): Promise<void> {
  const path = getBrainLoadPath(client, "unfinished.json");
  await updateJsonFile<UnfinishedRun[]>(path, (runs) =>
    runs?.some((run) => run.runId === runId) ? runs.filter((run) => run.runId !== runId) : UNCHANGED,
  );
}

/** Returns the ids of the runs whose results are already in the brain's log. */
export async function readLogSent(client: string): Promise<string[]> {
  return (await read<string[]>(client, "log-sent.json")) ?? [];
}

export async function addLogSent(client: string, runId: string): Promise<void> {
  const path = getBrainLoadPath(client, "log-sent.json");
  await updateJsonFile<string[]>(path, (sent) => [...(sent ?? []), runId]);
}
