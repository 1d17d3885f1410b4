import type { ChangedPath, SnapshotSpec } from "../../../common/focus/snapshots.js";
import { FocusLockedError } from "../errors.js";
import type { SnapshotStore } from "./snapshot-store.js";
import type { TurnLog } from "./turn-log.js";

export type RestoreAnswer =
  /**
   * `n` is the number of the restore's entry in the turn log. The start snapshot of that entry has the folder as it was
   * before the restore.
   */
  { ok: true; n: number; paths: ChangedPath[] } | { ok: false; reason: string };

interface Records {
  snapshots: Pick<SnapshotStore, "has" | "restore">;
  log: TurnLog;
}

interface Surroundings {
  /** Throws a `FocusLockedError` while an agent works in the folder. */
  assertUnlocked(): Promise<void>;
  /** Called when the turn log has changed. */
  changed(): void;
}

const GONE = "That snapshot is gone";
const NOT_RECORDED =
  "The folder as it is now could not be recorded, so the restore could not be undone; nothing changed";

/** Restores the folder to a snapshot. First records the current state, so that the restore can be undone. */
export async function restoreFolder(
  { snapshots, log }: Records,
  spec: SnapshotSpec,
  { assertUnlocked, changed }: Surroundings,
): Promise<RestoreAnswer> {
  if (!(await snapshots.has(spec))) return { ok: false, reason: GONE };
  const n = await log.begin({ kind: "restore", restoredTo: spec });
  const entry = (await log.list()).find((turn) => turn.n === n);
  if (!entry?.start) {
    await log.discard(n);
    return { ok: false, reason: NOT_RECORDED };
  }
  let wasRefused = false;
  try {
    const mayBegin = async () => {
      // Check again, because recording the folder took a while, and an agent may have started to work.
      await assertUnlocked();
      return true;
    };
    const restored = await snapshots.restore(spec, mayBegin);
    return restored.ok ? { ok: true, n, paths: restored.paths } : restored;
  } catch (error) {
    wasRefused = error instanceof FocusLockedError;
    throw error;
  } finally {
    await (wasRefused ? log.discard(n) : log.end(n));
    changed();
  }
}
