import type { MemoryCloudClient } from "../memory/memory-cloud-client.js";
import { batchSnippets } from "./snippets.js";

export interface SentSnippets {
  /** The texts that reached the cloud, in order. */
  sent: string[];
  enqueued: number;
  deduped: number;
  /** The number of texts that the cloud received, but didn't process. */
  droppedByServer: number;
  error?: string;
}

/** Sends texts to a project's memory. Stops at the first error. */
export async function sendSnippets(
  client: Pick<MemoryCloudClient, "syncBatch">,
  slug: string,
  snippets: readonly string[],
): Promise<SentSnippets> {
  const result: SentSnippets = { sent: [], enqueued: 0, deduped: 0, droppedByServer: 0 };
  for (const batch of batchSnippets(snippets)) {
    try {
      const { enqueued, deduped, received, processed } = await client.syncBatch(slug, batch);
      result.sent.push(...batch);
      result.enqueued += enqueued;
      result.deduped += deduped;
      if (received !== undefined && processed !== undefined)
        result.droppedByServer += Math.max(0, received - processed);
    } catch (error) {
      return { ...result, error: error instanceof Error ? error.message : String(error) };
    }
  }
  if (result.droppedByServer === 0) return result;
  return { ...result, error: `server dropped ${result.droppedByServer} of ${result.sent.length} snippets` };
}
