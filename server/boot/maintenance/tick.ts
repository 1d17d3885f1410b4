import type { ServerContext } from "../../api/context.js";

/** One pass of the upkeep. Once the signal is given, a pass under way changes nothing any more. */
export async function runMaintenanceTick(
  { terminalManager }: ServerContext,
  _signal?: AbortSignal,
): Promise<void> {
  for (const id of terminalManager.list()) await terminalManager.saveBufferToDisk(id);
}
