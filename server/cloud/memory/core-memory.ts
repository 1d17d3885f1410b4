import type { CloudAccess } from "../../store/context.js";

/** What an agent should know of a project from the start, with a blank line after it; empty when there is nothing. */
export async function coreMemory(_slug: string, _cloud: CloudAccess): Promise<string> {
  return "";
}
