import type { MemoryCloudClient } from "../memory/memory-cloud-client.js";
import { batchSnippets } from "./snippets.js";

export interface SentSnippets {
  /** Those that reached the cloud, in order. */
  sent: string[];
  enqueued: number;
  deduped: number;
  /** What the cloud got and did not take. */
  droppedByServer: number;
  error?: string;
}

/** Hands texts to a project's memory, and stops at the first refusal. */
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
