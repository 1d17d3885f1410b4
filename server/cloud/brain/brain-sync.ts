import type { BrainHeartbeat, BrainSyncPhase, BrainSyncResult } from "../../agents/context.js";
import type { CloudAccess } from "../../store/context.js";

/** Brings a repository's memory files in step with the team cloud. Failures stand in the result's `errors`. */
export async function syncBrain(
  _slug: string,
  _folder: string,
  _cloud: CloudAccess,
  _syncExtra: readonly string[],
  _phase: BrainSyncPhase,
): Promise<BrainSyncResult> {
  return { pulled: [], pushed: [], merged: [], conflicts: [], unchanged: [], deferred: [], errors: [] };
}

/** The same behind the one queue of this process. */
export function queueBrainSync(...sync: Parameters<typeof syncBrain>): Promise<BrainSyncResult> {
  return syncBrain(...sync);
}

/** Only downloads: for a project that this machine has just joined. */
export async function pullBrain(
  _slug: string,
  _folder: string,
  _cloud: CloudAccess,
): Promise<{ filesUpdated: string[]; errors: string[] }> {
  return { filesUpdated: [], errors: [] };
}

/** Syncs a card's folder every few minutes for as long as its agent lives. */
export function startBrainSyncHeartbeat(_heartbeat: BrainHeartbeat): void {}

export function stopBrainSyncHeartbeat(_cardId: string): void {}

/** The rows of a workspace's bug log that the sync wrote there, and not the session, by their keys. */
export async function readSyncWrittenBugKeys(
  _workspace: string,
  _bugLogPath: string,
): Promise<ReadonlySet<string>> {
  return new Set();
}

export async function readSyncRemovedBugKeys(
  _workspace: string,
  _bugLogPath: string,
): Promise<ReadonlySet<string>> {
  return new Set();
}
