import { isRefusal } from "../../store/cloud/cloud-error.js";
import { listRemoteBrain } from "./brain-files.js";
import type { BrainIndex, SyncJob } from "./sync-job.js";

type Source = Pick<SyncJob, "slug" | "cloud" | "signal">;

export async function readIndex({ slug, cloud, signal }: Source): Promise<BrainIndex> {
  const entries = await listRemoteBrain(slug, cloud, signal);
  return new Map(entries.map((entry) => [entry.key, entry]));
}

/**
 * Returns a function that reads the index again, just before or after an upload. Callers that wait at the same time
 * share one request. That request must start after their calls, because an earlier one may have missed a teammate's
 * upload.
 */
export function latestIndexOf(source: Source, first: BrainIndex | null): () => Promise<BrainIndex | null> {
  let running: Promise<unknown> = Promise.resolve();
  let next: Promise<BrainIndex | null> | null = null;
  return () => {
    next ??= running.then(() => {
      next = null;
      const reading = readAgain();
      running = reading.catch(() => undefined);
      return reading;
    });
    return next;
  };

  async function readAgain(): Promise<BrainIndex | null> {
    try {
      return await readIndex(source);
    } catch (error) {
      if (first === null && isRefusal(error)) return null;
      throw error;
    }
  }
}
