import { sep } from "node:path";

/**
 * A relative path as git stores it, with "/" as separator and one character per byte. A name may be invalid UTF-8, and
 * decoding it as text would lose bytes, so that the file couldn't be found again.
 */
export type GitPath = string;

export function textOf(path: GitPath): string {
  if (/^[\x00-\x7f]*$/.test(path)) return path;
  return Buffer.from(path, "latin1").toString("utf8");
}

export function gitPathOf(text: string): GitPath {
  return Buffer.from(text).toString("latin1");
}

/** Returns the parent folder; empty for a path at the top. */
export function folderOf(path: GitPath): GitPath {
  return path.slice(0, Math.max(0, path.lastIndexOf("/")));
}

export function nameOf(path: GitPath): string {
  return path.slice(path.lastIndexOf("/") + 1);
}

export function joinPath(folder: GitPath, name: string): GitPath {
  return folder ? `${folder}/${name}` : name;
}

/** Returns the path on disk, with the exact bytes of its name. */
export function onDisk(folder: string, path: GitPath): string | Buffer {
  if (path === "") return folder;
  return Buffer.concat([Buffer.from(folder + sep), Buffer.from(path, "latin1")]);
}

/** Joins paths for git's `--stdin`. */
export function nulSeparated(paths: readonly GitPath[]): string {
  return paths.length > 0 ? `${paths.join("\0")}\0` : "";
}
