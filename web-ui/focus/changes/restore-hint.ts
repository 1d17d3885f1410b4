/** As much of an entry of the file tree as is needed here. */
export interface DeletableEntry {
  kind: "dir" | "file";
  /** The tree's letter: "U" for a file that git doesn't know. */
  git: string | null;
  ignored: boolean;
}

/** Whether a deleted entry can be brought back, as a sentence. */
export function restoreHint({ kind, git, ignored }: DeletableEntry, isRepo: boolean): string {
  if (!isRepo) {
    return kind === "dir"
      ? "This folder is not in a Git repository. Nothing inside can be restored."
      : "This file is not in a Git repository, so it cannot be restored.";
  }
  if (kind === "dir") {
    return "Committed files inside can be restored with Git; untracked files and uncommitted changes cannot.";
  }
  if (git === "U" || ignored) return "This file is not tracked by Git, so it cannot be restored.";
  return git === null
    ? "Git can restore it with git restore."
    : "Its uncommitted changes cannot be restored; Git has only the last committed or staged version.";
}
