import type { WatchedFile } from "./watched-file.js";

export type FolderTrustGroup =
  "git-settings" | "git-hooks" | "claude-settings" | "mcp-servers" | "cursor-settings";

/** Something in a folder that would run a program, grant a right, or lead git or an agent out of the folder. */
export interface FolderTrustEntry {
  /** The same for two scans that find the same thing, so an approval can name it. */
  readonly id: string;
  readonly group: FolderTrustGroup;
  /** The setting's name, a hook's file name, or in parentheses what kept the scan from reading. */
  readonly key: string;
  readonly value: string;
  /** Where it was read. */
  readonly source: string;
  /** What it does, or when its program runs, as "runs on fetch, pull and push". */
  readonly when: string;
  /** No clone brings it, and no usual tool writes it. Like the next one, not part of what is stored. */
  readonly isRare?: boolean;
  /** Claude may have noted it when its user answered "don't ask again". */
  readonly isLikeAnswer?: boolean;
  /** Of a repository below the folder: the key of its own approvals, and the finding as a look at it alone gives it. */
  readonly nested?: { readonly key: string; readonly entry: FolderTrustEntry };
}

/** "git" is for git alone. "all" is for Claude too, and "cursor" for Cursor, which also runs what is meant for Claude. */
export type TrustScope = "all" | "cursor" | "git";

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
  /** Why git itself gave no answer. */
  readonly silence?: string;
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

/** "unread": git gave no answer, so there is nothing that somebody could allow. */
export type FolderTrustState = "nothing-found" | "allowed" | "changed" | "not-allowed" | "unread";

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
  /** Why the state is "unread". */
  silence?: string;
}
