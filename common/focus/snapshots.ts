/** Folders that are never recorded, watched or searched. */
export const HEAVY_FOLDER_NAMES = [
  ".git",
  "node_modules",
  "vendor",
  "dist",
  "build",
  ".next",
  ".nuxt",
  "target",
  "__pycache__",
  ".venv",
  ".turbo",
  "coverage",
] as const;

/** "session" is the state when the agent was last started, "turn" the state when its latest turn began. */
export type SnapshotSpec = "session" | "turn" | { turn: number; at: "start" | "end" };

/** A file that differs between two states of a folder. Its path is relative and uses "/". */
export interface ChangedPath {
  status: "A" | "M" | "D";
  path: string;
  /**
   * Whether the older state only lacks the file because the file wasn't recorded at that time. An undo must not delete
   * such a file.
   */
  stays?: true;
}

/** What one turn of the agent, or one restore, changed in the folder. */
export interface FocusTurn {
  n: number;
  kind: "turn" | "restore";
  startedAt: string;
  /** Null while the turn is running. */
  endedAt: string | null;
  /** The user's prompt on one line. */
  prompt: string | null;
  restoredTo?: SnapshotSpec;
  /** Whether the folder was recorded at the start and at the end. */
  start: boolean;
  end: boolean;
  files: ChangedPath[] | null;
}
