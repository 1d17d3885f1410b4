import { rmdir, unlink } from "node:fs/promises";
import { isMissing } from "../../lib/file-error.js";
import { folderOf, type GitPath, onDisk } from "../git-path.js";
import { looksInto } from "./look-at.js";

const NEVER_IN_A_SNAPSHOT = ["", ".", "..", ".git"];

/**
 * Removes a file that a snapshot does not know, and the folders that are empty without it. False when it is still
 * there.
 */
export async function removeAddedFile(root: string, path: GitPath): Promise<boolean> {
  if (path.split("/").some((part) => NEVER_IN_A_SNAPSHOT.includes(part.toLowerCase()))) return false;
  const found = await looksInto(root)(path);
  if (found !== "file") return found === "nothing";
  try {
    await unlink(onDisk(root, path));
  } catch (error) {
    return isMissing(error);
  }
  try {
    for (let above = folderOf(path); above; above = folderOf(above)) await rmdir(onDisk(root, above));
  } catch {
    // Something else lies in it.
  }
  return true;
}
