/*
 * Searches a project's memories in the team cloud, with a new client for each call, and keeps only
 * the title and body of each hit.
 */
import type { BrainServices } from "../../agents/context.js";
import { MemoryCloudClient } from "./memory-cloud-client.js";

export const searchMemory: BrainServices["searchMemory"] = async (slug, query, limit, cloud) => {
  const { hits } = await new MemoryCloudClient(cloud).search(slug, query, limit);
  return hits.map(({ title, body }) => ({ title, body }));
};
