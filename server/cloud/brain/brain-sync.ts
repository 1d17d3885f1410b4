import { resolve } from "node:path";
import type { BrainSyncPhase, BrainSyncResult } from "../../agents/context.js";
import { forgetRemovedWorktrees, reopenWorkspace } from "../../agents/memory/synced-workspace.js";
import { silenceOf } from "../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../store/context.js";
import { noteBrainSyncRun } from "./run-log.js";
import { emptyResult } from "./sync-job.js";
import { enqueueBrainSync, withSyncLock } from "./sync-queue.js";
import { runSync } from "./sync-run.js";

/** How long an agent's start, or a card's completion, waits for a slow cloud. */
const WAIT_LIMIT_MS = 10_000;

/**
 * Syncs a repository's memory files with the team cloud while an agent or a user waits. Failures are in the result's
 * `errors`.
 */
export function syncBrain(
  slug: string,
  folder: string,
  cloud: CloudAccess,
  syncExtra: readonly string[],
  phase: BrainSyncPhase,
): Promise<BrainSyncResult> {
  const limit = phase === "sync-now" ? {} : { limitMs: WAIT_LIMIT_MS };
  return syncWorkspace({ slug, folder, cloud, syncExtra, phase, ...limit });
}

/** Like `syncBrain`, but for syncs that nobody waits for. They run one after another and have no time limit. */
export function queueBrainSync(
  slug: string,
  folder: string,
  cloud: CloudAccess,
  syncExtra: readonly string[],
  phase: BrainSyncPhase,
): Promise<BrainSyncResult> {
  return enqueueBrainSync(async () => {
    const result = await syncWorkspace({ slug, folder, cloud, syncExtra, phase });
    if (phase === "end") await forgetRemovedWorktrees();
    return result;
  });
}

export interface BrainSync {
  slug: string;
  folder: string;
  cloud: CloudAccess;
  syncExtra: readonly string[];
  phase: BrainSyncPhase;
  /** After this time, the sync returns what it has done so far, and writes nothing more. */
  limitMs?: number;
}

export async function syncWorkspace({ limitMs, ...sync }: BrainSync): Promise<BrainSyncResult> {
  const result = emptyResult();
  const controller = new AbortController();
  const run = withSyncLock(sync.folder, () => runOne(sync, result, controller.signal));
  if (limitMs === undefined) {
    await run;
    return result;
  }
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<BrainSyncResult>((resolve) => {
    timer = setTimeout(() => {
      const silence = silenceOf(limitMs);
      resolve({ ...result, errors: [...result.errors, silence.message] });
      controller.abort(silence);
    }, limitMs);
  });
  return Promise.race([run.then(() => result), limit]).finally(() => clearTimeout(timer));
}

async function runOne(
  { slug, folder, cloud, syncExtra, phase }: BrainSync,
  result: BrainSyncResult,
  signal: AbortSignal,
): Promise<void> {
  if (signal.aborted) return;
  if (phase === "start" || phase === "sync-now") await reopenWorkspace(folder);
  const isAutomatic = phase !== "sync-now";
  const job = { slug, workspace: folder, cloud, syncExtra, isAutomatic, signal, result };
  const unfinished = await runSync(job);
  const { pulled, merged, conflicts, deferred } = result;
  const about = { time: new Date().toISOString(), slug, workspace: resolve(folder), trigger: phase };
  await noteBrainSyncRun({ ...about, pulled, merged, conflicts, deferred }, unfinished);
}
