import { sep } from "node:path";

/**
 * A path as git knows it: relative, with "/" between its parts, and a character for each byte. A name need not be
 * valid UTF-8, and a file whose name went through text could not be found again.
 */
export type GitPath = string;

export function textOf(path: GitPath): string {
  return Buffer.from(path, "latin1").toString("utf8");
}

/** The folder that holds it; empty for what lies at the top. */
export function folderOf(path: GitPath): GitPath {
  return path.slice(0, Math.max(0, path.lastIndexOf("/")));
}

/** Where the path lies on disk. */
export function onDisk(folder: string, path: GitPath): Buffer {
  return Buffer.concat([Buffer.from(folder + sep), Buffer.from(path, "latin1")]);
}

/** For git's `--stdin`. */
export function terminated(paths: Iterable<GitPath>): string {
  return Array.from(paths, (path) => `${path}\0`).join("");
}
