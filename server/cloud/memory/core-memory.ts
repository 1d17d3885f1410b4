import type { CloudAccess } from "../../store/context.js";
import { MemoryCloudClient } from "./memory-cloud-client.js";

const LIMIT_MS = 2_500;

/** What an agent should know of a project from the start, with a blank line after it; empty when there is nothing. */
export async function coreMemory(slug: string, cloud: CloudAccess): Promise<string> {
  try {
    const client = new MemoryCloudClient(cloud);
    const { markdown } = await client.core(slug, AbortSignal.timeout(LIMIT_MS));
    return typeof markdown === "string" && markdown.trim() ? `${markdown.trimEnd()}\n\n` : "";
  } catch {
    return "";
  }
}
