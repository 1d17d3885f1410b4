import { rm } from "node:fs/promises";
import type { ChangedPath, SnapshotSpec } from "../../../common/focus/snapshots.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { errorMessage } from "../../lib/log.js";
import { parseChanges, toChangedPath } from "./changes.js";
import { changesSince } from "./compare.js";
import { hasRef, readFileOf, type SnapshotEntry } from "./read-file-of.js";
import { refOf } from "./refs.js";
import { assertRecordable, isStoreOf, makeStore, removeLeftovers } from "./store-folder.js";
import { SnapshotError, StoreGit } from "./store-git.js";
import { takeBack } from "./take-back.js";
import { takeIn } from "./take-in.js";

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

/** The jobs of each store's folder, of which there may be two objects while a session changes its folder. */
const jobs = new KeyedQueue();
/** The upkeep that waits or runs. It takes long and is in no hurry, so the next job of its store ends it. */
const upkeep = new Map<string, AbortController>();

/** Records of one session's whole working folder, in a git repository that the folder knows nothing of. */
export class SnapshotStore {
  private readonly git: StoreGit;
  /** False while something may be left of a git that was stopped, perhaps with an earlier server. */
  private isTidy = false;
  private isRemoved = false;

  constructor(
    readonly dir: string,
    readonly workdir: string,
  ) {
    this.git = new StoreGit(dir, workdir);
  }

  /** Whether there is a store, and for this working folder. */
  current(): Promise<boolean> {
    return this.inTurn(() => isStoreOf(this.git));
  }

  /** Records the folder as it is now, under each of the names. After a failure none of them names a record. */
  async capture(specs: SnapshotSpec | readonly SnapshotSpec[]): Promise<CaptureResult> {
    const refs = [specs].flat().map(refOf);
    return this.inTurn(async () => {
      try {
        if (this.isRemoved) throw new Error("The session was discarded");
        await assertRecordable(this.git);
        if (!(await isStoreOf(this.git))) await makeStore(this.git);
        await this.writing(() => this.record(refs));
        return { ok: true };
      } catch (error) {
        if (await isStoreOf(this.git)) await this.deleteRefs(refs);
        return { ok: false, reason: errorMessage(error) };
      }
    });
  }

  /** The file's text; null where there is none, or too much of it. */
  async read(spec: SnapshotSpec, path: string): Promise<string | null> {
    const entry = await this.readEntry(spec, path);
    return entry.kind === "text" ? entry.text : null;
  }

  /** Fails when the file is recorded and can't be read. */
  async readEntry(spec: SnapshotSpec, path: string): Promise<SnapshotEntry> {
    const ref = refOf(spec);
    return this.whileCurrent<SnapshotEntry>({ kind: "absent" }, () => readFileOf(this.git, ref, path));
  }

  async has(spec: SnapshotSpec): Promise<boolean> {
    const ref = refOf(spec);
    return this.whileCurrent(false, () => hasRef(this.git, ref).catch(() => false));
  }

  /** What became of the folder since the snapshot. */
  async changedPaths(spec: SnapshotSpec): Promise<ChangedPath[]> {
    const ref = refOf(spec);
    return this.whileCurrent([], async () => {
      const changes = await this.writing(() => changesSince(this.git, ref)).catch(() => []);
      return changes.map(toChangedPath);
    });
  }

  async changedBetween(from: SnapshotSpec, to: SnapshotSpec): Promise<ChangedPath[]> {
    const refs = [from, to].map(refOf);
    return this.whileCurrent([], async () => {
      const args = ["diff-tree", "-r", "--name-status", "--no-renames", "-z", ...refs];
      const { code, stdout } = await this.git.run(args, { encoding: "latin1" });
      return code === 0 ? parseChanges(stdout).map(toChangedPath) : [];
    });
  }

  async diffBetween(from: SnapshotSpec, to: SnapshotSpec, maxChars: number): Promise<SnapshotPatch> {
    const refs = [from, to].map(refOf);
    return this.whileCurrent({ patch: "", truncated: false }, async () => {
      const args = ["diff", "--no-ext-diff", "--no-textconv", "--no-color", "--no-renames", ...refs, "--"];
      const options = { timeoutMs: DIFF_MS, maxBytes: DIFF_MAX_BYTES };
      const { code, stdout, truncated } = await this.git.run(args, options);
      if (code !== 0 && !truncated) return { patch: "", truncated: false };
      return { patch: stdout.slice(0, maxChars), truncated: truncated || stdout.length > maxChars };
    });
  }

  async drop(specs: readonly SnapshotSpec[]): Promise<void> {
    const refs = specs.map(refOf);
    await this.whileCurrent(undefined, () => this.deleteRefs(refs));
  }

  /**
   * Puts the folder back to a snapshot. `mayBegin` is asked right before the first file changes. A no leaves all as
   * it is; so does an error, which passes through.
   */
  async restore(
    spec: SnapshotSpec,
    mayBegin: () => boolean | Promise<boolean> = () => true,
  ): Promise<RestoreResult> {
    const ref = refOf(spec);
    return this.whileCurrent<RestoreResult>({ ok: false, reason: GONE }, async () => {
      try {
        if (!(await hasRef(this.git, ref))) return { ok: false, reason: GONE };
        const changes = await this.writing(() => changesSince(this.git, ref)).catch(() => null);
        if (!changes) return { ok: false, reason: "Could not compare the folder with the snapshot" };
        if (changes.length === 0) return { ok: true, paths: [] };
        if (!(await mayBegin())) return { ok: false, reason: "The restore was called off; nothing changed" };
        const taken = await this.writing(() => takeBack(this.git, ref, changes));
        return { ok: true, paths: taken.map(toChangedPath) };
      } catch (error) {
        if (error instanceof SnapshotError) return { ok: false, reason: error.message };
        throw error;
      }
    });
  }

  /** Packs what has gathered. Whatever is asked of the store next ends it, so it is for after the last turn. */
  maintain(): Promise<CaptureResult> {
    const ending = new AbortController();
    const done = this.inTurn(async (): Promise<CaptureResult> => {
      if (ending.signal.aborted || !(await isStoreOf(this.git))) return { ok: true };
      try {
        await this.writing(() => this.pack(ending.signal));
        return { ok: true };
      } catch (error) {
        return ending.signal.aborted ? { ok: true } : { ok: false, reason: errorMessage(error) };
      }
    });
    upkeep.set(this.dir, ending);
    return done.finally(() => {
      if (upkeep.get(this.dir) === ending) upkeep.delete(this.dir);
    });
  }

  /** Deletes the whole store when its earlier jobs are done. Nothing brings it back. */
  remove(): Promise<void> {
    this.isRemoved = true;
    return this.inTurn(() => rm(this.dir, { recursive: true, force: true }));
  }

  private inTurn<T>(job: () => Promise<T>): Promise<T> {
    upkeep.get(this.dir)?.abort();
    return jobs.run(this.dir, job);
  }

  private whileCurrent<T>(otherwise: T, job: () => Promise<T>): Promise<T> {
    return this.inTurn(async () => ((await isStoreOf(this.git)) ? job() : otherwise));
  }

  /** For work that a stopped git would leave half done. */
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
    await takeIn(this.git, "index");
    const tree = (await this.git.step("write-tree", ["write-tree"])).trim();
    const message = `focus ${refs.join(" ")}`;
    const commit = (await this.git.step("commit-tree", ["commit-tree", tree, "-m", message])).trim();
    for (const ref of refs) await this.git.step("update-ref", ["update-ref", ref, commit]);
  }

  private async deleteRefs(refs: readonly string[]): Promise<void> {
    for (const ref of refs) await this.git.run(["update-ref", "-d", ref]);
  }

  private async pack(signal: AbortSignal): Promise<void> {
    // Nobody else works in the store, so what no snapshot holds any more can go at once.
    const settings = ["-c", "gc.autoDetach=false", "-c", "gc.pruneExpire=now"];
    await this.git.step("gc", [...settings, "gc", "--auto", "--quiet"], { timeoutMs: GC_MS, signal });
  }
}
