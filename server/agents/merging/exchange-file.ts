import { linkSync, readFileSync, renameSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { isMissing } from "../../lib/file-error.js";

/** A file to replace in the user's checkout, while the user may be saving it. */
export interface Exchange {
  path: string;
  /** The content that the file should still have. If it has changed, the file isn't replaced. */
  original: Buffer;
  /** The new content. */
  next: Buffer;
  /** A file with the new content, on the same disk. */
  nextPath: string;
  /** The path to which the current file is moved. */
  originalPath: string;
}

/** Replaces the file. If it no longer has the `original` content, keeps it and returns false. */
export async function exchangeFile(exchange: Exchange): Promise<boolean> {
  const { path, original, nextPath, originalPath } = exchange;
  try {
    // Replace first and compare afterwards: if an editor saved after the comparison, we would overwrite that unnoticed.
    linkSync(path, originalPath);
    renameSync(nextPath, path);
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
  if (await holds(originalPath, original)) return true;
  takeBack(exchange);
  return false;
}

/** Moves the original file back, which needs no disk space. False if its replacement has been changed since. */
export function takeBack({ path, next, originalPath }: Exchange): boolean {
  try {
    if (!readFileSync(path).equals(next)) return false;
    renameSync(originalPath, path);
    return true;
  } catch {
    return false;
  }
}

/** Whether a file has exactly this content. */
export async function holds(path: string, content: Buffer): Promise<boolean> {
  try {
    return (await readFile(path)).equals(content);
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}
