import type { CloudAccess } from "../../store/context.js";
import { MemoryCloudClient } from "./memory-cloud-client.js";

const LIMIT_MS = 2_500;

/**
 * Returns what an agent should know about a project from the start, followed by a blank line. Empty if there is
 * nothing, or no answer in time.
 */
export async function coreMemory(slug: string, cloud: CloudAccess): Promise<string> {
  try {
    const client = new MemoryCloudClient(cloud);
    const { markdown } = await client.core(slug, AbortSignal.timeout(LIMIT_MS));
    return typeof markdown === "string" && markdown.trim() ? `${markdown.trimEnd()}\n\n` : "";
  } catch {
    return "";
  }
}
