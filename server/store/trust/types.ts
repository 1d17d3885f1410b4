import type { WatchedFile } from "./watched-file.js";

export type FolderTrustGroup =
  "git-settings" | "git-hooks" | "claude-settings" | "mcp-servers" | "cursor-settings";

/** Something in a folder that would run a program, grant a permission, or lead git or an agent out of the folder. */
export interface FolderTrustEntry {
  /** The same in all scans that find the same thing, so that an approval can refer to it. */
  readonly id: string;
  readonly group: FolderTrustGroup;
  /** The name of the setting or of the hook's file. In parentheses, the reason why the scan couldn't read something. */
  readonly key: string;
  readonly value: string;
  /** The path at which the scan found the entry. */
  readonly source: string;
  /** What the entry does, or when its program runs, such as "runs on fetch, pull and push". */
  readonly when: string;
  /** Whether neither a clone nor a common tool creates this. The user sees such entries first. */
  readonly isRare?: boolean;
  /** Whether Claude may have stored this when the user answered "don't ask again". */
  readonly isLikeAnswer?: boolean;
  /**
   * Set if this was found in a repository below the folder: the key of that repository's own approvals, and the finding
   * as a scan of that repository alone returns it.
   */
  readonly nested?: { readonly key: string; readonly entry: FolderTrustEntry };
}

/**
 * What is going to run in the folder. "git": only git. "all": Claude, too. "cursor": Cursor, which also runs what is
 * meant for Claude.
 */
export type TrustScope = "all" | "cursor" | "git";

/** What the settings, hooks and submodules of a repository would run. */
export interface GitPart {
  readonly commonDir: string;
  /** The work tree, or the git folder of a bare repository. */
  readonly topLevel: string;
  readonly entries: readonly FolderTrustEntry[];
  /** Names of programs to switch off when git runs in a folder that isn't allowed. */
  readonly filterDrivers: readonly string[];
  readonly configHooks: readonly string[];
  readonly watched: readonly WatchedFile[];
  /** Whether something couldn't be read this time. The next scan may succeed. */
  readonly failed: boolean;
  /** The reason why git itself gave no answer. */
  readonly silence?: string;
}

export interface FolderTrustScan {
  /** The key of the folder's approvals. All checkouts of a repository share it. */
  readonly key: string;
  readonly root: string;
  readonly displayName: string;
  readonly git: GitPart | null;
  readonly gitEntries: readonly FolderTrustEntry[];
  readonly entries: readonly FolderTrustEntry[];
  /** Identifies exactly these entries. Empty if there are none. */
  readonly fingerprint: string;
  readonly watched: readonly WatchedFile[];
}

/** "unread": git gave no answer, so there is nothing that the user could allow. */
export type FolderTrustState = "nothing-found" | "allowed" | "changed" | "not-allowed" | "unread";

export interface MarkedTrustEntry extends FolderTrustEntry {
  /** Null if the entry is approved as it is. */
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
