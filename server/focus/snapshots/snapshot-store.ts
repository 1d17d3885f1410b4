import { rm } from "node:fs/promises";
import type { ChangedPath, SnapshotSpec } from "../../../common/focus/snapshots.js";
import { errorMessage } from "../../lib/log.js";
import { gitPathOf } from "../git-path.js";
import { parseChanges, toChangedPath } from "./changes.js";
import { changesSince } from "./compare.js";
import { olderFiles, timeNote } from "./older-files.js";
import { hasRef, readFileOf, type SnapshotEntry } from "./read-file-of.js";
import { refOf } from "./refs.js";
import {
  assertRecordable,
  isStoreOf,
  makeStore,
  removeLeftovers,
  removeLeftoversOfPacking,
} from "./store-folder.js";
import { SnapshotError, SnapshotStepError, StoreGit } from "./store-git.js";
import { readWithStoreLock, whenIdle, withStoreLock } from "./store-jobs.js";
import { restoreSnapshotFile, undoChanges } from "./undo-changes.js";
import { updateIndex } from "./update-index.js";

export type { SnapshotEntry };
export type CaptureResult = { ok: true } | { ok: false; reason: string };
export interface SnapshotPatch {
  patch: string;
  truncated: boolean;
}
export type RestoreResult = { ok: true; paths: ChangedPath[] } | { ok: false; reason: string };

const DIFF_MS = 30_000;
const DIFF_MAX_BYTES = 16 * 1024 * 1024;
const GC_MS = 60_000;
const GONE = "That snapshot is gone";

/** Snapshots of a session's working folder. They are in a separate git repository outside of that folder. */
export class SnapshotStore {
  private readonly git: StoreGit;
  /**
   * Whether it is certain that no stopped git process has left files in the store. Starts as false, because an earlier
   * server may have been killed.
   */
  private isTidy = false;
  private isRemoved = false;

  constructor(
    readonly dir: string,
    readonly workdir: string,
  ) {
    this.git = new StoreGit(dir, workdir);
  }

  /** Whether the store exists and belongs to this working folder. Doesn't wait for the store's lock. */
  current(): Promise<boolean> {
    return isStoreOf(this.git);
  }

  /**
   * Records the current state of the folder under each of the names. If that fails, none of these names has a snapshot.
   */
  async capture(specs: SnapshotSpec | readonly SnapshotSpec[]): Promise<CaptureResult> {
    const refs = [specs].flat().map(refOf);
    return withStoreLock(this.dir, async () => {
      try {
        if (this.isRemoved) throw new Error("The session was discarded");
        // Check both in parallel, because the agent may already be changing files. The sooner git reads them, the more
        // accurate the snapshot is.
        const [isCurrent] = await Promise.all([this.current(), assertRecordable(this.git)]);
        if (!isCurrent) await makeStore(this.git);
        await this.writing(() => this.record(refs));
        return { ok: true };
      } catch (error) {
        if (await this.current().catch(() => false)) await this.deleteRefs(refs);
        return { ok: false, reason: errorMessage(error) };
      }
    });
  }

  /** Returns the file's text. Null if there is none or if it is too large. */
  async read(spec: SnapshotSpec, path: string): Promise<string | null> {
    const entry = await this.readEntry(spec, path);
    return entry.kind === "text" ? entry.text : null;
  }

  /** Reads a file from a snapshot. Throws if the file is in the snapshot but can't be read. */
  async readEntry(spec: SnapshotSpec, path: string): Promise<SnapshotEntry> {
    const ref = refOf(spec);
    return this.reading<SnapshotEntry>({ kind: "absent" }, () => readFileOf(this.git, ref, path));
  }

  async has(spec: SnapshotSpec): Promise<boolean> {
    const ref = refOf(spec);
    return this.reading(false, () => hasRef(this.git, ref));
  }

  isRecordable(): Promise<boolean> {
    return assertRecordable(this.git).then(
      () => true,
      () => false,
    );
  }

  /** Returns what has changed in the folder since the snapshot. */
  async changedPaths(spec: SnapshotSpec): Promise<ChangedPath[]> {
    const ref = refOf(spec);
    return this.working([], async () => {
      const changes = await this.writing(() => changesSince(this.git, ref));
      return changes.map(toChangedPath);
    });
  }

  /** Whether a file that isn't in the snapshot already existed when that was taken. A restore keeps such a file. */
  async wasThere(spec: SnapshotSpec, path: string): Promise<boolean> {
    const ref = refOf(spec);
    const name = gitPathOf(path);
    return this.working(false, async () => {
      // Check the file's creation time first, because that is usually enough and saves comparing the whole folder.
      if (!(await olderFiles(this.git, ref, [name])).has(name)) return false;
      const changes = await this.writing(() => changesSince(this.git, ref));
      return !changes.some((change) => change.path === name && !change.stays);
    });
  }

  async changedBetween(from: SnapshotSpec, to: SnapshotSpec): Promise<ChangedPath[]> {
    const refs = [from, to].map(refOf);
    return this.reading([], async () => {
      const args = ["diff-tree", "-r", "--name-status", "--no-renames", "-z", ...refs];
      return parseChanges(await this.git.step("diff", args, { encoding: "latin1" })).map(toChangedPath);
    });
  }

  async diffBetween(from: SnapshotSpec, to: SnapshotSpec, maxChars: number): Promise<SnapshotPatch> {
    const refs = [from, to].map(refOf);
    return this.reading({ patch: "", truncated: false }, async () => {
      const args = ["diff", "--no-ext-diff", "--no-textconv", "--no-color", "--no-renames", ...refs, "--"];
      const options = { timeoutMs: DIFF_MS, maxBytes: DIFF_MAX_BYTES };
      for (const ref of refs) if (!(await hasRef(this.git, ref))) return { patch: "", truncated: false };
      const result = await this.git.run(args, options);
      const { code, stdout, truncated } = result;
      if (code !== 0 && !truncated) throw new SnapshotStepError("diff", result);
      return { patch: stdout.slice(0, maxChars), truncated: truncated || stdout.length > maxChars };
    });
  }

  async drop(specs: readonly SnapshotSpec[]): Promise<void> {
    const refs = specs.map(refOf);
    await this.working(undefined, () => this.deleteRefs(refs));
  }

  /**
   * Restores the folder to a snapshot. `mayBegin` is called right before the first file changes. If it returns false or
   * throws, nothing changes.
   */
  async restore(
    spec: SnapshotSpec,
    mayBegin: () => boolean | Promise<boolean> = () => true,
  ): Promise<RestoreResult> {
    const ref = refOf(spec);
    return this.working<RestoreResult>({ ok: false, reason: GONE }, async () => {
      try {
        if (!(await hasRef(this.git, ref))) return { ok: false, reason: GONE };
        const changes = await this.writing(() => changesSince(this.git, ref)).catch(() => null);
        if (!changes) return { ok: false, reason: "Could not compare the folder with the snapshot" };
        if (changes.length === 0) return { ok: true, paths: [] };
        if (!(await mayBegin())) return { ok: false, reason: "The restore was called off; nothing changed" };
        const taken = await this.writing(() => undoChanges(this.git, ref, changes));
        return { ok: true, paths: taken.map(toChangedPath) };
      } catch (error) {
        if (error instanceof SnapshotError) return { ok: false, reason: error.message };
        throw error;
      }
    });
  }

  /**
   * Restores the exact content of one file. `assertUnchanged` is called right before that, and throws if the file must
   * not be replaced.
   */
  async restoreFile(spec: SnapshotSpec, path: string, assertUnchanged: () => Promise<void>): Promise<void> {
    const ref = refOf(spec);
    const isDone = await this.working(false, async () => {
      if (!(await hasRef(this.git, ref))) return false;
      await this.writing(() => restoreSnapshotFile(this.git, ref, gitPathOf(path), assertUnchanged));
      return true;
    });
    if (!isDone) throw new SnapshotError(GONE);
  }

  /** Packs the stored objects once nothing else is running. Stops as soon as something needs to be recorded. */
  maintain(): Promise<CaptureResult> {
    return whenIdle(this.dir, async (signal) => {
      try {
        if (await this.current()) await this.pack(signal);
      } catch (error) {
        await removeLeftoversOfPacking(this.git);
        if (!signal.aborted) return { ok: false, reason: errorMessage(error) };
      }
      return { ok: true };
    });
  }

  /** Deletes the store after its pending jobs. No later job can recreate it. */
  remove(): Promise<void> {
    this.isRemoved = true;
    return withStoreLock(this.dir, () => rm(this.dir, { recursive: true, force: true }));
  }

  private working<T>(otherwise: T, job: () => Promise<T>): Promise<T> {
    return withStoreLock(this.dir, async () => ((await this.current()) ? job() : otherwise));
  }

  private reading<T>(otherwise: T, job: () => Promise<T>): Promise<T> {
    return readWithStoreLock(this.dir, async () => ((await this.current()) ? job() : otherwise));
  }

  /** Runs git commands that leave files behind if they are stopped. Removes such files before and afterwards. */
  private async writing<T>(work: () => Promise<T>): Promise<T> {
    if (!this.isTidy) await removeLeftovers(this.git);
    this.isTidy = false;
    try {
      const result = await work();
      this.isTidy = true;
      return result;
    } finally {
      if (!this.isTidy) await removeLeftovers(this.git);
      this.isTidy = true;
    }
  }

  private async record(refs: readonly string[]): Promise<void> {
    const startedAt = timeNote(Date.now());
    await updateIndex(this.git, "index");
    const tree = (await this.git.step("write-tree", ["write-tree"])).trim();
    const message = `focus ${refs.join(" ")}`;
    const commit = (
      await this.git.step("commit-tree", ["commit-tree", tree, "-m", message, "-m", startedAt])
    ).trim();
    for (const ref of refs) await this.git.step("update-ref", ["update-ref", ref, commit]);
  }

  private async deleteRefs(refs: readonly string[]): Promise<void> {
    for (const ref of refs) await this.git.run(["update-ref", "-d", ref]);
  }

  private async pack(signal: AbortSignal): Promise<void> {
    // Only delete unused objects after an hour. If the server is killed, git continues to pack while the next server
    // records new snapshots, whose objects aren't in use yet.
    const settings = ["-c", "gc.autoDetach=false", "-c", "gc.pruneExpire=1.hour.ago"];
    await this.git.step("gc", [...settings, "gc", "--auto", "--quiet"], { timeoutMs: GC_MS, signal });
  }
}
