import type { WatchedFile } from "./watched-file.js";

export type FolderTrustGroup = "git-settings" | "git-hooks" | "claude-settings" | "mcp-servers";

/** Something in a folder's own settings that would run a program or grant a right. */
export interface FolderTrustEntry {
  /** The same for two scans that find the same thing, so an approval can name it. */
  readonly id: string;
  readonly group: FolderTrustGroup;
  /** The setting's name, a hook's file name, or in parentheses what kept the scan from reading. */
  readonly key: string;
  readonly value: string;
  /** Where it was read. */
  readonly source: string;
  /** When the program runs, as "runs on fetch, pull and push". */
  readonly when: string;
}

/** "git" leaves out what only the agent would load. */
export type TrustScope = "all" | "git";

/** What the settings, hooks and submodules of a repository would run. */
export interface GitPart {
  readonly commonDir: string;
  /** The work tree, or the git folder of a bare repository. */
  readonly topLevel: string;
  readonly entries: readonly FolderTrustEntry[];
  /** Names to switch off where git runs in a folder that is not allowed. */
  readonly filterDrivers: readonly string[];
  readonly configHooks: readonly string[];
  readonly watched: readonly WatchedFile[];
  /** Something could not be read this time; the next scan may do better. */
  readonly failed: boolean;
}

export interface FolderTrustScan {
  /** Under which approvals are kept: all checkouts of a repository share one. */
  readonly key: string;
  readonly root: string;
  readonly displayName: string;
  readonly git: GitPart | null;
  readonly gitEntries: readonly FolderTrustEntry[];
  readonly entries: readonly FolderTrustEntry[];
  /** Stands for exactly these entries; empty when there are none. */
  readonly fingerprint: string;
  readonly watched: readonly WatchedFile[];
}

export type FolderTrustState = "nothing-found" | "allowed" | "changed" | "not-allowed";

export interface MarkedTrustEntry extends FolderTrustEntry {
  /** Null when approved as it is. */
  readonly mark: "new" | "changed" | null;
}

export interface FolderTrustStatus {
  state: FolderTrustState;
  key: string;
  root: string;
  displayName: string;
  entries: MarkedTrustEntry[];
  fingerprint: string;
}
