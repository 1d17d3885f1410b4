import { readdir, rename } from "node:fs/promises";
import { isMissing } from "../../lib/file-error.js";
import { errorMessage } from "../../lib/log.js";
import { announce } from "../announce.js";

/** Returns the names in a folder. Empty if the folder can't be listed. */
export async function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}

/**
 * Whether a folder contains anything except the ignored names. Also true if the folder exists but can't be listed,
 * because it may contain anything.
 */
export async function holdsContent(folder: string, ignored: readonly string[] = []): Promise<boolean> {
  try {
    return (await readdir(folder)).some((name) => !ignored.includes(name));
  } catch (error) {
    return !isMissing(error);
  }
}

/** Returns the new path for an unused folder that is in the way of an earlier version's data. */
export function stubBackupOf(folder: string): string {
  return `${folder}.stub.bak.${Date.now()}`;
}

/**
 * Moves an earlier version's folder to its current path. If there already is a folder at that path, which must be
 * unused, renames it first. Returns false if this fails.
 */
export async function moveFolder(from: string, to: string, what: string): Promise<boolean> {
  const backup = stubBackupOf(to);
  try {
    await rename(to, backup);
    announce(`preserved stub ${to} → ${backup}`);
  } catch (error) {
    if (!isMissing(error)) {
      announce(`stub at ${to} blocks migration; could not move aside: ${errorMessage(error)}`);
      return false;
    }
  }
  try {
    await rename(from, to);
  } catch (error) {
    announce(`failed to migrate ${from} → ${to}: ${errorMessage(error)}`);
    return false;
  }
  announce(`migrated ${what} ${from} → ${to}`);
  return true;
}
