import { isRefusal } from "../../store/cloud/cloud-error.js";
import { listRemoteBrain } from "./brain-files.js";
import type { BrainIndex, SyncJob } from "./sync-job.js";

type Source = Pick<SyncJob, "slug" | "cloud" | "signal">;

export async function readIndex({ slug, cloud, signal }: Source): Promise<BrainIndex> {
  const entries = await listRemoteBrain(slug, cloud, signal);
  return new Map(entries.map((entry) => [entry.key, entry]));
}

/**
 * Reads the index again for those who are about to send something, or just have. One look serves all who wait for it,
 * but only a look that begins after their question: an earlier one may have missed what a teammate sent.
 */
export function latestIndexOf(source: Source, first: BrainIndex | null): () => Promise<BrainIndex | null> {
  let running: Promise<unknown> = Promise.resolve();
  let next: Promise<BrainIndex | null> | null = null;
  return () => {
    next ??= running.then(() => {
      next = null;
      const look = readAgain();
      running = look.catch(() => undefined);
      return look;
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
