import type { BrainHeartbeat, BrainSyncResult } from "../../agents/context.js";
import { reopenWorkspace } from "../../agents/memory/synced-workspace.js";
import { log, logFailure, logWarning } from "../../lib/log.js";
import { syncWorkspace } from "./brain-sync.js";
import { BRAIN_SYNC_HEARTBEAT_MS, enqueueBrainSync } from "./sync-queue.js";

const TAG = "brain-sync:heartbeat";

const timers = new Map<string, NodeJS.Timeout>();

/** Syncs a card's folder every few minutes while its agent runs. */
export function startBrainSyncHeartbeat(heartbeat: BrainHeartbeat): void {
  const { cardId, slug, folder } = heartbeat;
  if (timers.has(cardId)) return;
  let isUnderWay = false;
  const timer = setInterval(async () => {
    if (isUnderWay) return;
    isUnderWay = true;
    await enqueueBrainSync(async () => {
      if (timers.get(cardId) === timer) await beat(heartbeat);
    }).catch((error: unknown) => logFailure(TAG, `${slug} failed`, error));
    isUnderWay = false;
  }, BRAIN_SYNC_HEARTBEAT_MS);
  timer.unref();
  timers.set(cardId, timer);
  // Let syncs write into the folder again. An earlier completion may have stopped that because it was clearing the
  // folder.
  reopenWorkspace(folder).catch((error: unknown) => logFailure(TAG, `${slug} gets nothing new`, error));
}

export function stopBrainSyncHeartbeat(cardId: string): void {
  clearInterval(timers.get(cardId));
  timers.delete(cardId);
}

/**
 * Call this before the server stops, because the next server in this process starts its own heartbeats, possibly for
 * another user.
 */
export function stopAllBrainSyncHeartbeats(): void {
  for (const cardId of timers.keys()) stopBrainSyncHeartbeat(cardId);
}

async function beat({
  cardId,
  slug,
  folder,
  cloud,
  syncExtra,
  isStillSynced,
  isAlive,
}: BrainHeartbeat): Promise<void> {
  const isOver = !isAlive();
  if (isOver || !(await isStillSynced().catch(() => true))) {
    log(TAG, `${slug}: ${isOver ? `session ${cardId} ended` : "sync disabled"}, stopping heartbeat`);
    stopBrainSyncHeartbeat(cardId);
    return;
  }
  const result = await syncWorkspace({ slug, folder, cloud, syncExtra, phase: "heartbeat" });
  const counts = countsOf(result);
  if (counts) log(TAG, `${slug}: ${counts}`);
  if (result.conflicts.length > 0) {
    logWarning(TAG, `${slug} conflicts saved: ${result.conflicts.join(", ")}`);
  }
}

/** Formats how many files were pulled, pushed and so on, for the log. Empty if there were none. */
function countsOf({ pulled, pushed, merged, conflicts, deferred }: BrainSyncResult): string {
  const counts = Object.entries({ pulled, pushed, merged, conflicts, deferred });
  if (counts.every(([, keys]) => keys.length === 0)) return "";
  return counts.map(([name, keys]) => `${name}=${keys.length}`).join(" ");
}
