export type WriteBackStatus =
  "written" | "unchanged" | "skipped-signed-out" | "skipped-no-guide" | "skipped-symlink";

/** What became of the brand guide on this machine. */
export interface WriteBack {
  status: WriteBackStatus;
  /** The guide's file. */
  path: string;
  /** Where the user's own file was saved, when this write took its place. */
  backup?: string;
  /** ISO time. */
  at: string;
}

let last: WriteBack | null = null;

/** The last one of this process; null before the first. */
export function lastWriteBack(): WriteBack | null {
  return last;
}

export function forgetWriteBack(): void {
  last = null;
}
