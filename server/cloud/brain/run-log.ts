import { appendFile, mkdir, rename, stat } from "node:fs/promises";
import { dirname } from "node:path";
import type { BrainSyncPhase, BrainSyncResult } from "../../agents/context.js";
import { isMissing } from "../../lib/file-error.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { getBrainSyncLogPath } from "../../store/paths.js";

export interface BrainSyncLogEntry
  extends Pick<BrainSyncResult, "pulled" | "merged" | "conflicts" | "deferred"> {
  time: string;
  slug: string;
  workspace: string;
  trigger: BrainSyncPhase;
}

const MAX_LOG_BYTES = 4 * 1024 * 1024;

/**
 * The last logged reason for deferring files, by workspace. It prevents a rebase that lasts an hour from being logged
 * with every sync.
 */
const deferrals = new Map<string, string>();

/** Logs a sync that changed something, or that deferred files for a reason that isn't logged yet. */
export async function noteBrainSyncRun(entry: BrainSyncLogEntry, marker: string | null): Promise<void> {
  const { slug, workspace, pulled, merged, conflicts, deferred } = entry;
  const key = JSON.stringify([slug, workspace]);
  const hasMoved = pulled.length + merged.length + conflicts.length > 0;
  if (deferred.length === 0) {
    deferrals.delete(key);
    if (!hasMoved) return;
  } else {
    const reason = JSON.stringify([marker, [...deferred].sort()]);
    if (!hasMoved && deferrals.get(key) === reason) return;
    deferrals.set(key, reason);
  }
  await recordBrainSyncRun(entry);
}

const writes = new KeyedQueue();

export function recordBrainSyncRun(entry: BrainSyncLogEntry): Promise<void> {
  const path = getBrainSyncLogPath();
  return writes.run(path, async () => {
    try {
      const line = `${JSON.stringify(entry)}\n`;
      await mkdir(dirname(path), { recursive: true });
      const size = await sizeOf(path);
      if (size > 0 && size + Buffer.byteLength(line) > MAX_LOG_BYTES) await rename(path, `${path}.1`);
      await appendFile(path, line);
    } catch (error) {
      logWarning("brain-sync", `run log not written to ${path}: ${errorMessage(error)}`);
    }
  });
}

async function sizeOf(path: string): Promise<number> {
  try {
    return (await stat(path)).size;
  } catch (error) {
    if (isMissing(error)) return 0;
    throw error;
  }
}
