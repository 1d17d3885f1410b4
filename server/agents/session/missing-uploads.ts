import { join } from "node:path";
import { withoutEnd } from "../../../common/without-end.js";
import { entryExists } from "../../lib/file-there.js";
import { SESSION_FILES } from "./session-files.js";

const FOLDER = SESSION_FILES.uploads;
/** Uploads are named after the time at which they came. */
const NAME = /^\d{13}-([^\\/]+)$/;

/**
 * The names of those uploads in a prompt that this computer doesn't have. They lie where somebody attached them, which may be
 * on a colleague's.
 */
export async function missingUploads(prompt: string, projectFolder: string): Promise<string[]> {
  const words = prompt.split(/\s/).filter((word) => word.includes(FOLDER));
  const missing = new Set<string>();
  for (const word of words) {
    const path = withoutEnd(word.slice(Math.max(0, word.indexOf("/"))), ".,;:!?)]}>\"'`*");
    const file = path.slice(path.lastIndexOf(FOLDER) + FOLDER.length + 1);
    const name = NAME.exec(file)?.[1];
    if (!name || (await entryExists(path))) continue;
    // Of a path with blanks in it only the last word is here.
    if (!(await entryExists(join(projectFolder, FOLDER, file)))) missing.add(name);
  }
  return [...missing];
}
