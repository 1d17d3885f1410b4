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
  /** It runs by itself, and then it never writes what git tracks. */
  isAutomatic: boolean;
  /** Ends the sync: from then on it writes nothing. */
  signal: AbortSignal;
  /** Grows while the sync runs, so that one which is cut off has something to tell. */
  result: BrainSyncResult;
}

export function emptyResult(): BrainSyncResult {
  return { pulled: [], pushed: [], merged: [], conflicts: [], unchanged: [], deferred: [], errors: [] };
}

export type BrainIndex = ReadonlyMap<string, BrainIndexEntry>;

/** What all files of a sync share. */
export interface OpenSync extends SyncJob {
  /** Null when the cloud refused it. */
  index: BrainIndex | null;
  /** The index as it was a moment ago. */
  latestIndex(): Promise<BrainIndex | null>;
  cache: BaseCache;
  git: GitSide;
}

/** A file that has to be settled anew. */
export interface OpenFile extends LocatedFile {
  local: Buffer | null;
  base: Buffer | null;
  state: GitState;
}
