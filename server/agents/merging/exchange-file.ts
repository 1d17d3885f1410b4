import { linkSync, readFileSync, renameSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { isMissing } from "../../lib/file-error.js";

/** A file in somebody's checkout that is to have another text, while its owner may be saving it. */
export interface Exchange {
  path: string;
  /** What the file holds, as far as we know. */
  original: Buffer;
  /** What it is to hold. */
  next: Buffer;
  /** Where that lies ready, on the same disk. */
  nextPath: string;
  /** Where the present file goes. */
  originalPath: string;
}

/** False when somebody saved the file in that very moment: theirs stays. */
export async function exchangeFile(exchange: Exchange): Promise<boolean> {
  const { path, original, nextPath, originalPath } = exchange;
  try {
    // Together, and looked at only afterwards: what an editor saves while we look would be replaced unseen.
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

/** Puts the very file back that was there before, which needs no room on the disk. False when it was changed since. */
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
