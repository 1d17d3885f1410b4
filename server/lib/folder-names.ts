import { readdir } from "node:fs/promises";
import { errorCode, isMissing } from "./file-error.js";

/** What lies in a folder; nothing where there is none. Fails when it can't be read, since then nobody knows. */
export async function listNames(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (isMissing(error)) return [];
    throw new Error(`${folder} could not be read (${errorCode(error)}).`);
  }
}
