/** What the user sees of a git step that they started. A refusal by git is an answer, not an error. */
export interface GitOutcome {
  ok: boolean;
  output: string;
  timedOut?: true;
  /** What was asked for and left out, as a sentence. The rest was done. */
  note?: string;
}

/** One of the files that git's status names. */
export interface GitFileChange {
  path: string;
  /** Git's letter; "?" for a file that git doesn't know, "U" for one in conflict. */
  status: string;
  /** Where a renamed or copied file came from. */
  from?: string;
  /** Lines; null for a binary file, or when that isn't known. */
  added: number | null;
  removed: number | null;
  /** It is a repository of its own: git keeps one of its commits here, and none of its files. */
  isRepository?: true;
}

export interface GitStatus {
  isRepo: boolean;
  /** Null on a detached head. */
  branch: string | null;
  upstream: string | null;
  ahead: number;
  behind: number;
  detached: boolean;
  /** Another git holds the index. */
  lock: boolean;
  /** A merge waits for its commit. */
  merging: boolean;
  /** How many files the next commit takes along from elsewhere in the repository. */
  stagedOutside: number;
  staged: GitFileChange[];
  unstaged: GitFileChange[];
  untracked: GitFileChange[];
  conflicted: GitFileChange[];
}
