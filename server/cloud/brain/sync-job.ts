import type { BrainSyncResult } from "../../agents/context.js";
import type { CloudAccess } from "../../store/context.js";
import type { BaseCache } from "./base-cache.js";
import type { BrainIndexEntry } from "./brain-files.js";
import type { GitSide, GitState } from "./git-side.js";
import type { LocatedFile } from "./locate-files.js";

/** One sync of a workspace with the cloud. */
export interface SyncJob {
  slug: string;
  workspace: string;
  cloud: CloudAccess;
  syncExtra: readonly string[];
  /** Whether the sync runs by itself. It then never overwrites files that git tracks. */
  isAutomatic: boolean;
  /** Aborts the sync, which then writes nothing more. */
  signal: AbortSignal;
  /** Filled while the sync runs, so that an aborted sync has a result, too. */
  result: BrainSyncResult;
}

export function emptyResult(): BrainSyncResult {
  return { pulled: [], pushed: [], merged: [], conflicts: [], unchanged: [], deferred: [], errors: [] };
}

export type BrainIndex = ReadonlyMap<string, BrainIndexEntry>;

/** A sync with the data that all of its files share. */
export interface OpenSync extends SyncJob {
  /** The list of the cloud's files, by key. Null if the cloud refused to send it. */
  index: BrainIndex | null;
  /**
   * Returns the current index, which may have changed since the sync started. Null if the cloud refused it from the
   * start.
   */
  latestIndex(): Promise<BrainIndex | null>;
  cache: BaseCache;
  git: GitSide;
}

/** A file that needs to be synced. */
export interface OpenFile extends LocatedFile {
  local: Buffer | null;
  base: Buffer | null;
  state: GitState;
}
