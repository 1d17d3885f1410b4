/** The result of a git command that the user started. If git refuses, `ok` is false, and no error is thrown. */
export interface GitOutcome {
  ok: boolean;
  output: string;
  timedOut?: true;
  /**
   * A sentence about the part of the request that wasn't done, such as a path that was left out. Everything else was
   * done.
   */
  note?: string;
}

/** A changed file in git's status. */
export interface GitFileChange {
  path: string;
  /** Git's letter for the change, such as "M". "?" for an untracked file, "U" for a conflict. */
  status: string;
  /** The former path of a renamed or copied file. */
  from?: string;
  /** The numbers of added and removed lines. Null for a binary file, or if they aren't known. */
  added: number | null;
  removed: number | null;
  /**
   * Whether the path is a repository of its own, such as a submodule. Git then only stores the id of one of its
   * commits, and none of its files.
   */
  isRepository?: true;
}

export interface GitStatus {
  isRepo: boolean;
  /** Null on a detached HEAD. */
  branch: string | null;
  upstream: string | null;
  ahead: number;
  behind: number;
  detached: boolean;
  /** Whether another git process has locked the index. */
  lock: boolean;
  /** Whether a merge is waiting for its commit. */
  merging: boolean;
  /** The number of staged files outside the working folder, which the next commit would include. */
  stagedOutside: number;
  staged: GitFileChange[];
  unstaged: GitFileChange[];
  untracked: GitFileChange[];
  conflicted: GitFileChange[];
}
