/** The fields of an entry in the file tree that decide whether it can be restored. */
export interface DeletableEntry {
  kind: "dir" | "file";
  /** The letter that the tree shows, such as "U" for an untracked file. Null if there is none. */
  git: string | null;
  ignored: boolean;
}

const MAX_NAMED = 5;

/**
 * Says whether a deleted entry can be restored. `repositories` are the nested repositories that would be deleted with
 * it.
 */
export function restoreHint(
  entry: DeletableEntry,
  isRepo: boolean,
  repositories: readonly string[] = [],
): string {
  if (repositories.length === 0) return hintFor(entry, isRepo);
  const more = repositories.length - MAX_NAMED;
  const named = repositories.slice(0, MAX_NAMED).join(", ") + (more > 0 ? ` and ${more} more` : "");
  const [is, commits] =
    repositories.length === 1
      ? ["is a repository of its own", "Its commits"]
      : ["are repositories of their own", "Their commits"];
  return `${named} ${is}. ${commits} are deleted too, and cannot be restored. ${hintFor(entry, isRepo)}`;
}

function hintFor({ kind, git, ignored }: DeletableEntry, isRepo: boolean): string {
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
