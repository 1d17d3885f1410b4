import { join } from "node:path";
import { withoutEnd } from "../../../common/without-end.js";
import { entryExists } from "../../lib/file-there.js";
import { SESSION_FILES } from "./session-files.js";

const FOLDER = SESSION_FILES.uploads;
/** The name of an upload starts with the time when it was stored. */
const NAME = /^\d{13}-([^\\/]+)$/;

/**
 * Returns the names of the uploads in a prompt that this computer doesn't have. An upload is only on the computer where
 * somebody attached it, perhaps a colleague's.
 */
export async function missingUploads(prompt: string, projectFolder: string): Promise<string[]> {
  const words = prompt.split(/\s/).filter((word) => word.includes(FOLDER));
  const missing = new Set<string>();
  for (const word of words) {
    const path = withoutEnd(word.slice(Math.max(0, word.indexOf("/"))), ".,;:!?)]}>\"'`*");
    const file = path.slice(path.lastIndexOf(FOLDER) + FOLDER.length + 1);
    const name = NAME.exec(file)?.[1];
    if (!name || (await entryExists(path))) continue;
    // If the path contains spaces, `path` is only the last part of it, so also search the project's folder.
    if (!(await entryExists(join(projectFolder, FOLDER, file)))) missing.add(name);
  }
  return [...missing];
}
