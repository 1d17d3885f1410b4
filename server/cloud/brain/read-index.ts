import { isRefusal } from "../../store/cloud/cloud-error.js";
import { listRemoteBrain } from "./brain-files.js";
import type { BrainIndex, SyncJob } from "./sync-job.js";

/** How old a look at the index may be when a text is sent. */
const FRESH_MS = 1_000;

type Source = Pick<SyncJob, "slug" | "cloud" | "signal">;

export async function readIndex({ slug, cloud, signal }: Source): Promise<BrainIndex> {
  const entries = await listRemoteBrain(slug, cloud, signal);
  return new Map(entries.map((entry) => [entry.key, entry]));
}

/** Reads the index again for those who are about to send something; one look serves all that come at once. */
export function latestIndexOf(source: Source, first: BrainIndex | null): () => Promise<BrainIndex | null> {
  let latest: { at: number; index: Promise<BrainIndex | null> } | null = null;
  return () => {
    if (!latest || Date.now() - latest.at > FRESH_MS) latest = { at: Date.now(), index: readAgain() };
    return latest.index;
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
