import type { ChangedPath, SnapshotSpec } from "../../../common/focus/snapshots.js";

export type CaptureResult = { ok: true } | { ok: false; reason: string };
export type SnapshotEntry = { kind: "absent" } | { kind: "tooLarge" } | { kind: "text"; text: string };
export interface SnapshotPatch {
  patch: string;
  truncated: boolean;
}
export type RestoreResult = { ok: true; paths: ChangedPath[] } | { ok: false; reason: string };

/** Records of one session's whole working folder, in a git repository that the folder knows nothing of. */
export interface SnapshotStore {
  readonly dir: string;
  readonly workdir: string;
  capture(specs: SnapshotSpec | readonly SnapshotSpec[]): Promise<CaptureResult>;
  read(spec: SnapshotSpec, path: string): Promise<string | null>;
  readEntry(spec: SnapshotSpec, path: string): Promise<SnapshotEntry>;
  has(spec: SnapshotSpec): Promise<boolean>;
  changedPaths(spec: SnapshotSpec): Promise<ChangedPath[]>;
  changedBetween(from: SnapshotSpec, to: SnapshotSpec): Promise<ChangedPath[]>;
  diffBetween(from: SnapshotSpec, to: SnapshotSpec, maxChars: number): Promise<SnapshotPatch>;
  drop(specs: readonly SnapshotSpec[]): Promise<void>;
  /** `mayBegin` is asked right before the first file changes; a no leaves all as it is. */
  restore(spec: SnapshotSpec, mayBegin?: () => boolean | Promise<boolean>): Promise<RestoreResult>;
  maintain(): Promise<CaptureResult>;
  current(): Promise<boolean>;
  /** Deletes the whole store, as the last job of its chain. */
  remove(): Promise<void>;
}
