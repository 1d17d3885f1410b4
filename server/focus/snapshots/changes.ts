import type { ChangedPath } from "../../../common/focus/snapshots.js";
import { type GitPath, textOf } from "../git-path.js";

export interface Change {
  status: ChangedPath["status"];
  path: GitPath;
  /**
   * Whether the file already existed when the snapshot was taken, but isn't part of it. A restore keeps such a file.
   */
  stays?: true;
}

/** Parses the output of `--name-status --no-renames -z`. */
export function parseChanges(output: string): Change[] {
  const fields = output.split("\0");
  const changes: Change[] = [];
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [letter, path] = [fields[at], fields[at + 1]];
    // Any other letter counts as a change, for example if a symlink has replaced the file.
    if (letter && path) changes.push({ status: letter === "A" || letter === "D" ? letter : "M", path });
  }
  return changes;
}

export function toChangedPath({ status, path, stays }: Change): ChangedPath {
  return { status, path: textOf(path), ...(stays && { stays }) };
}
