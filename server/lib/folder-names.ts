import { readdir } from "node:fs/promises";
import { errorCode, isMissing } from "./file-error.js";

/**
 * Returns the names in a folder. Empty if the folder doesn't exist. Throws if it can't be read, because then we don't
 * know what is in it.
 */
export async function listNames(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (isMissing(error)) return [];
    throw new Error(`${folder} could not be read (${errorCode(error)}).`);
  }
}
