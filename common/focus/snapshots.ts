/** Folders that are never recorded, watched or walked. */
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

/** "session": the folder when the agent was last started; "turn": when its latest turn began. */
export type SnapshotSpec = "session" | "turn" | { turn: number; at: "start" | "end" };

/** A file that differs between two states of a folder; the path is relative and has "/" between its parts. */
export interface ChangedPath {
  status: "A" | "M" | "D";
  path: string;
  /** It is no new file, though the older state lacks it: it was there, unrecorded. Nobody takes it back. */
  stays?: true;
}

/** What one turn of the agent, or one restore, did to the folder. */
export interface FocusTurn {
  n: number;
  kind: "turn" | "restore";
  startedAt: string;
  /** Null while it goes on. */
  endedAt: string | null;
  /** What the user had asked for, in one line. */
  prompt: string | null;
  restoredTo?: SnapshotSpec;
  /** Whether the folder was recorded at the start, and at the end. */
  start: boolean;
  end: boolean;
  files: ChangedPath[] | null;
}
