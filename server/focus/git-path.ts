import { sep } from "node:path";

/**
 * A path as git knows it: relative, with "/" between its parts, and a character for each byte. A name need not be
 * valid UTF-8, and a file whose name went through text could not be found again.
 */
export type GitPath = string;

export function textOf(path: GitPath): string {
  if (/^[\x00-\x7f]*$/.test(path)) return path;
  return Buffer.from(path, "latin1").toString("utf8");
}

export function gitPathOf(text: string): GitPath {
  return Buffer.from(text).toString("latin1");
}

/** The folder that holds it; empty for what lies at the top. */
export function folderOf(path: GitPath): GitPath {
  return path.slice(0, Math.max(0, path.lastIndexOf("/")));
}

export function nameOf(path: GitPath): string {
  return path.slice(path.lastIndexOf("/") + 1);
}

export function joined(folder: GitPath, name: string): GitPath {
  return folder ? `${folder}/${name}` : name;
}

/** Where the path lies on disk. */
export function onDisk(folder: string, path: GitPath): string | Buffer {
  if (path === "") return folder;
  return Buffer.concat([Buffer.from(folder + sep), Buffer.from(path, "latin1")]);
}

/** For git's `--stdin`. */
export function terminated(paths: readonly GitPath[]): string {
  return paths.length > 0 ? `${paths.join("\0")}\0` : "";
}
